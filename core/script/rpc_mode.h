// Who may call a method, or set a property, over the network.
#pragma once

enum RPCMode : int {
	RPC_MODE_DISABLED,
	RPC_MODE_REMOTE,
	RPC_MODE_MASTER,
	RPC_MODE_PUPPET,
	RPC_MODE_REMOTESYNC,
	RPC_MODE_MASTERSYNC,
	RPC_MODE_PUPPETSYNC,
};
