/*
 * Lets a person choose how long a conversation is muted, and carries the choice out. The list of
 * options only reports what was picked; MuteSheet closes itself first and then writes through
 * useConversationMute.
 */
import type { ChatParticipant } from '@/chat/chat-message';
import { type MuteDuration, type MuteOption, muteOptions } from '@/chat/mute';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { OptionSheet } from '@/ui/components/sheets/OptionSheet';
import { SheetChoices } from '@/ui/components/sheets/SheetChoices';
import { useConversationMute } from './use-conversation-mute';

/**
 * The selected option is null unless the caller gives one.
 */
type Props = { onSelectOption: (option: MuteOption) => void; selectedMuteOption?: MuteDuration | null };

/** For how long a conversation is to be silent. It writes nothing. */
export const MuteConversationModal = ({ onSelectOption, selectedMuteOption = null }: Props) => (
  <SheetChoices options={muteOptions} selected={selectedMuteOption} onSelect={onSelectOption} />
);

/** High enough for all options. */
const HEIGHT = 480;

/**
 * The participant may be missing, and then a choice writes nothing.
 */
type SheetProps = { participant: ChatParticipant | null | undefined; visible: boolean; onClose: () => void };

/** Mutes a conversation for the person, whose own row among its participants this takes. */
export function MuteSheet({ participant, visible, onClose }: SheetProps) {
  const { muteConversation, unmuteConversation, getCurrentMuteOption } = useConversationMute();
  // An option with an empty value means unmuting; any other value is passed on as the duration.
  const choose = async ({ value }: MuteOption) => {
    if (!participant) return log.error('Current user participant not found');
    onClose();
    const { id: participantId } = participant;
    try {
      if (value) await muteConversation({ participantId, muteDuration: value });
      else await unmuteConversation({ participantId });
    } catch (failure) {
      // The mutation passes its failure on, and the caller below drops the promise. Uncaught here,
      // it would be an unhandled rejection, and the person, whose sheet is already closed, would
      // hear nothing.
      log.error('Failed to update mute settings locally:', failure);
      alerts.show(`Couldn't ${value ? 'mute' : 'unmute'} this chat`, 'Try again in a moment.');
    }
  };
  return (
    <OptionSheet title="Mute" initialHeight={HEIGHT} visible={visible} onClose={onClose}>
      <MuteConversationModal selectedMuteOption={getCurrentMuteOption(participant)} onSelectOption={(option) => void choose(option)} />
    </OptionSheet>
  );
}
