/*
 * Builds the screens for the privacy topics from the data in privacy-choices, so a topic's texts
 * and options are changed there and not here. Each section becomes a Choice with its own state,
 * which starts afresh whenever the screen is mounted.
 */
import { useState } from 'react';
import * as choices from './privacy-choices';
import { NotKeptNote, SettingsFrame, SettingsSection } from './SettingsFrame';
import { SettingsRows } from './SettingsRows';

/** A screen for one topic. What is chosen lasts as long as it is open. */
const screenOf =
  ({ title, sections }: choices.ChoiceScreen) =>
  () => (
    <SettingsFrame title={title}>
      <NotKeptNote />
      {sections.map((section) => (
        <Choice key={section.heading ?? section.toggle} {...section} />
      ))}
    </SettingsFrame>
  );

/**
 * Made once when the module loads. Calling screenOf during a render would give a new component
 * type each time, and React would remount it and drop the choices.
 */
export const PhoneSettingsScreen = screenOf(choices.PHONE_NUMBER);
export const LastSeenScreen = screenOf(choices.LAST_SEEN);
export const ProfilePictureSettingsScreen = screenOf(choices.PROFILE_PICTURE);
export const BioSettingsScreen = screenOf(choices.BIO);
export const BirthdaySettingsScreen = screenOf(choices.BIRTHDAY);
export const CallSettingsScreen = screenOf(choices.CALLS);
export const VoiceMessagesScreen = screenOf(choices.VOICE_MESSAGES);
export const MessagesScreen = screenOf(choices.MESSAGES);
export const InvitesScreen = screenOf(choices.INVITES);
export const DeleteMessageTimerScreen = screenOf(choices.DELETE_MESSAGE_TIMER);

/**
 * A toggle takes precedence: a section that has one shows a single switch, and its options are
 * ignored.
 */
function Choice({ heading, options = [], toggle, footnote }: choices.ChoiceSection) {
  // Undefined for a section without options, which is harmless as its switch doesn't read it.
  const [chosen, choose] = useState(options[0]);
  const [isOn, setOn] = useState(false);
  return (
    <SettingsSection heading={heading} footnote={footnote}>
      <SettingsRows
        rows={
          toggle
            ? [{ title: toggle, isOn, onToggle: setOn }]
            : options.map((title) => ({ title, isChosen: title === chosen, onPress: () => choose(title) }))
        }
      />
    </SettingsSection>
  );
}
