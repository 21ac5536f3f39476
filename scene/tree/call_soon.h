// Has the main thread call a method that a node's own class has bound, with the next flush of its message queue.
//
// Nodes outside the tree belong to the thread that puts them together: what another one than the main thread asks for there waits until
// the node enters the tree.
#pragma once

#include "scene/tree/node.h"

Error call_soon(Node *p_node, const StringName &p_method);

// For `Node` itself: when it enters the tree, and when it dies.
void send_calls_that_wait_for(Node *p_node);
void forget_calls_that_wait_for(Node *p_node);
