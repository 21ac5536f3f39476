// The kinds of nodes for values, operators and waiting, by the names under which tools make them.
#pragma once

void register_node_types();
void register_yield_node_types();
