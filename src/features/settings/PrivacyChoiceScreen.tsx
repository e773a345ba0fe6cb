import { useRoute } from '@react-navigation/native';
import { useState } from 'react';
import { type ChoiceSection, DELETE_MESSAGE_TIMER, PRIVACY_CHOICES } from './privacy-choices';
import { NotKeptNote, SettingsFrame, SettingsSection } from './SettingsFrame';
import { SettingsRows } from './SettingsRows';

/** Each privacy topic by its route. What is chosen lasts as long as the screen. */
export function PrivacyChoiceScreen() {
  const { name } = useRoute();
  const screen = [DELETE_MESSAGE_TIMER, ...PRIVACY_CHOICES].find(({ route }) => route === name);
  return (
    <SettingsFrame title={screen?.title ?? ''}>
      <NotKeptNote />
      {screen?.sections.map((section) => (
        <Choice key={section.heading ?? section.toggle} {...section} />
      ))}
    </SettingsFrame>
  );
}

function Choice({ heading, options = [], toggle, footnote }: ChoiceSection) {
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
