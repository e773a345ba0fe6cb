import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { events } from '@/platform/basics/events';
import { alerts } from '@/platform/system/alerts';
import { Kit } from '../../../test/kit';
import { E2EKeyRecoveryModal } from './E2EKeyRecoveryModal';

type Props = Parameters<typeof E2EKeyRecoveryModal>[0];

const sheet = (props: Partial<Props>) => (
  <Kit>
    <E2EKeyRecoveryModal
      visible
      hasCloudBackup
      onLookAgain={() => {}}
      onRecoverWithPassphrase={async () => true}
      onSkipAndRegenerate={async () => {}}
      {...props}
    />
  </Kit>
);
const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a wrong passphrase is told and can be corrected', async () => {
  const onRecoverWithPassphrase = vi.fn<Props['onRecoverWithPassphrase']>().mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  await render(sheet({ onRecoverWithPassphrase }));
  const field = page.getByLabelText('Backup Passphrase');
  await field.fill('seven 7');
  await button('Restore Keys').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Passphrase must be at least 8 characters');
  expect(onRecoverWithPassphrase).not.toHaveBeenCalled();

  await field.fill(' with blanks ');
  await button('Restore Keys').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Failed to restore keys. Check your passphrase and try again.');
  await expect.element(field).toHaveValue(' with blanks ');
  await button('Restore Keys').click();
  await expect.element(button('Recovering...')).toBeDisabled();
  expect(onRecoverWithPassphrase).toHaveBeenLastCalledWith(' with blanks ');
});

test('new keys in place of those in the cloud are made only once the person has agreed', async () => {
  const ask = vi.spyOn(alerts, 'show').mockImplementation(() => {});
  const onSkipAndRegenerate = vi.fn(async () => {});
  await render(sheet({ onSkipAndRegenerate }));
  await button('Start Fresh Instead').click();
  expect(onSkipAndRegenerate).not.toHaveBeenCalled();
  ask.mock.lastCall?.[2]?.find(({ text }) => text === 'Start Fresh')?.onPress?.();
  expect(onSkipAndRegenerate).toHaveBeenCalledOnce();
});

test('while the drive doesn’t answer nobody is told that their keys are lost', async () => {
  const onLookAgain = vi.fn();
  const silent = { hasCloudBackup: false, isCloudSilent: true, onLookAgain };
  const { rerender } = await render(sheet(silent));
  await button('Try Again').click();
  expect(onLookAgain).toHaveBeenCalledOnce();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Try Again')).not.toBeInTheDocument();
  const attempt = Promise.withResolvers<boolean>();
  await rerender(sheet({ onRecoverWithPassphrase: () => attempt.promise }));
  await page.getByLabelText('Backup Passphrase').fill('correct horse');
  await button('Restore Keys').click();
  await rerender(sheet(silent));
  attempt.resolve(false);
  await expect.element(button('Try Again')).toBeEnabled();
  expect(page.getByRole('alert').elements()).toEqual([]);
});

test('without a cloud backup the person makes new keys; a failure leaves them another try', async () => {
  const onSkipAndRegenerate = vi.fn(async () => {});
  const { rerender } = await render(sheet({ hasCloudBackup: false, onSkipAndRegenerate }));
  await button('Generate New Keys').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Failed to regenerate keys. Please try again.');
  await rerender(sheet({ hasCloudBackup: false, onSkipAndRegenerate, isLoading: true }));
  await expect.element(button('Generating...')).toBeDisabled();
  await rerender(sheet({ hasCloudBackup: false, onSkipAndRegenerate, visible: false }));
  await expect.element(page.getByText('Encryption Keys Missing')).not.toBeInTheDocument();
});

test('who has closed it is led back by the first message that can’t leave', async () => {
  await render(sheet({}));
  await expect.element(button('Restore Keys')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Restore Keys')).not.toBeInTheDocument();
  events.emit('messageFailed', undefined);
  await expect.element(button('Restore Keys')).toBeVisible();
});
