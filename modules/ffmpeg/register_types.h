/*
 * Entry points that add and remove FFmpeg video support.
 */
#pragma once

void register_ffmpeg_types();
void unregister_ffmpeg_types();
