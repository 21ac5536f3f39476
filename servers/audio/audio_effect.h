// What a bus does to its sound. The effect is a resource with the parameters, shared by every bus that holds it; the server makes
// an instance of it for each speaker pair of the bus, which keeps the running state and a `Ref` to its effect.
//
// Parameters are plain fields, written by their owner's thread and read by the instances at the start of each block.
#pragma once

#include "core/object/resource.h"
#include "servers/audio/audio_frame.h"

class AudioEffectInstance : public Reference {
	OBJECT_CLASS(AudioEffectInstance, Reference);

public:
	// Reads a block and writes one of the same length elsewhere. Runs on the mixing thread: it allocates nothing, takes no lock
	// and calls no script.
	virtual void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) = 0;
	// Whether it also runs while its channel carries no sound.
	virtual bool process_silence() const { return false; }
	// Drops the sound that it still holds back. The mixer stands still meanwhile.
	virtual void forget() {}
};

class AudioEffect : public Resource {
	OBJECT_CLASS(AudioEffect, Resource);

public:
	// A new one at each call. Empty when it can't be made; the server does without it.
	virtual Ref<AudioEffectInstance> instance() = 0;
};
