import { useRef } from 'react';
import { later } from '@/ui/components/waiting/later';
import { KeySheet } from './KeySheet';
import type { Draft, OnboardingProps } from './OnboardingForm';

const OnboardingForm = later(() => import('./OnboardingForm').then((loaded) => loaded.OnboardingForm));

/** Offers to keep an encrypted copy in the cloud. Whoever puts it off finds it later as they left it. */
export function E2EBackupOnboardingModal({ visible, ...form }: OnboardingProps & { visible: boolean }) {
  const draft = useRef<Draft>({ step: 'info', passphrase: '', confirmation: '', error: '' });
  return (
    <KeySheet visible={visible} height={616} onClose={form.onSkip}>
      <OnboardingForm {...form} kept={draft} />
    </KeySheet>
  );
}
