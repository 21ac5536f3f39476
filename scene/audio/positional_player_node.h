// What the nodes have in common that sound from their place in the world. Several viewports may hear it, each in its own way.
//
// Each physics step tells what every listener hears, as a table of `Output`s, and hands over what `play` has asked for. The mixer always
// has a whole table; it goes from what a listener heard in the last block to what is in the table now.
//
// `Base` is the parent of the node's class. An `Output` has a `listener_viewport`, which is only compared. `MixedOutput` is an `Output`
// with what else the mixer remembers of it.
#pragma once

#include "scene/audio/latest_value.h"
#include "scene/audio/sound_player_node.h"

template <typename Base, typename Output, typename MixedOutput = Output>
class PositionalPlayerNode : public SoundPlayerNode<Base> {
protected:
	struct OutputTable {
		static constexpr int MAX_OUTPUTS = 8;

		Output outputs[MAX_OUTPUTS];
		int count = 0;
	};

private:
	LatestValue<OutputTable> listener_outputs;
	// What was published last is from before `play`.
	bool outputs_outdated = true;
	// Where to start with the next physics step; negative for nowhere.
	float pending_play = -1;

	// The mixer's: where the last block ended.
	MixedOutput mixed_outputs[OutputTable::MAX_OUTPUTS];
	int mixed_output_count = 0;

	void _physics_step() {
		if (outputs_outdated || listener_outputs.is_taken()) {
			if (!_update_listener_outputs(listener_outputs.get_written())) {
				return;
			}
			listener_outputs.publish();
			outputs_outdated = false;
		}
		if (pending_play >= 0) {
			this->voice.play(std::exchange(pending_play, -1.0f));
		}
		if (!this->voice.is_active()) {
			this->set_physics_process_internal(false);
			this->_finish();
		}
	}

	// Brings what the last block knew of this listener to the index. Returns false when it wasn't heard then: it begins as it is now.
	bool _match_mixed_output(int p_index, const Output &p_output) {
		for (int i = p_index; i < mixed_output_count; ++i) {
			if (mixed_outputs[i].listener_viewport == p_output.listener_viewport) {
				if (i != p_index) {
					SWAP(mixed_outputs[i], mixed_outputs[p_index]);
				}
				return true;
			}
		}
		// A later listener may need what is here.
		if (mixed_output_count < OutputTable::MAX_OUTPUTS) {
			mixed_outputs[mixed_output_count++] = mixed_outputs[p_index];
		}
		mixed_outputs[p_index] = MixedOutput{ p_output };
		return false;
	}

	void _mix_into_buses() final {
		if (this->voice.is_idle()) {
			return;
		}
		const OutputTable &table = listener_outputs.take();
		this->voice.mix(_get_pitch(table), [&](const StreamVoice::Block &p_block) {
			if (p_block.is_fresh) {
				mixed_output_count = 0;
			}
			for (int i = 0; i < table.count; ++i) {
				const bool was_heard = _match_mixed_output(i, table.outputs[i]);
				_mix_output(p_block, table.outputs[i], mixed_outputs[i], was_heard);
				static_cast<Output &>(mixed_outputs[i]) = table.outputs[i];
			}
			mixed_output_count = table.count;
		});
	}

protected:
	PositionalPlayerNode() : SoundPlayerNode<Base>(StreamVoice::CUT_AT_ONCE) {}

	// Writes the whole table. Returns false outside of a world, where nothing starts and nothing ends.
	virtual bool _update_listener_outputs(OutputTable &r_table) = 0;
	// On the mixing thread: adds the block to the output's buses, going on from where the last block ended. All listeners hear one stream,
	// at one pitch.
	virtual void _mix_output(const StreamVoice::Block &p_block, const Output &p_output, MixedOutput &r_last, bool p_was_heard) = 0;
	virtual float _get_pitch(const OutputTable &p_table) const { return 1; }

	void _notification(int p_what) {
		if (p_what == Node::NOTIFICATION_INTERNAL_PHYSICS_PROCESS) {
			_physics_step();
		} else {
			SoundPlayerNode<Base>::_notification(p_what);
		}
	}
	bool _is_active() const { return this->voice.is_active(); }

public:
	void play(float p_from_position = 0) override {
		if (this->hvk_get_function_property_enable() && this->voice.get_playback().is_valid()) {
			pending_play = p_from_position;
			outputs_outdated = true;
			this->set_physics_process_internal(true);
		}
	}
	void seek(float p_to_position) override {
		if (pending_play >= 0 && p_to_position >= 0) {
			pending_play = p_to_position;
		} else {
			this->voice.seek(p_to_position);
		}
	}
	// Without "finished".
	void stop() override {
		if (this->voice.get_playback().is_valid()) {
			this->voice.stop();
			pending_play = -1;
			this->set_physics_process_internal(false);
		}
	}
	bool is_playing() const override { return this->voice.get_playback().is_valid() && (_is_active() || pending_play >= 0); }
	float get_playback_position() const override { return pending_play >= 0 ? pending_play : this->voice.get_playback_position(); }
};
