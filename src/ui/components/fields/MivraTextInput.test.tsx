/*
 * Runs the text field in a real browser and checks what a person meets there: when the label and
 * the error show, how a password is masked and revealed, and what a busy field offers. A small
 * form holds the text, because the field takes its value from its parent.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../test/kit';
import { MivraTextInput } from './MivraTextInput';

type Props = Partial<Parameters<typeof MivraTextInput>[0]>;

/**
 * The given props come last, so a test can replace any default, the handler included.
 */
function Form(props: Props) {
  const [text, setText] = useState('');
  return <MivraTextInput label="Email" placeholder="Your address" value={text} onChange={setText} {...props} />;
}

/**
 * A locator looks the element up at each use, so it can be made before anything is rendered.
 */
const field = page.getByRole('textbox');
/**
 * The fade is set on the wrapper around the text, hence the parent element. The exact match keeps
 * "Email is required!" from being taken for the label.
 */
const labelOpacity = () => Number(getComputedStyle(page.getByText('Email', { exact: true }).element().parentElement as Element).opacity);

test('the label shows while the field is focused or filled, the error once it was left', async () => {
  await render(<Form isValid={false} />, { wrapper: Kit });
  // The label fades over time, so its opacity is polled until it arrives.
  await expect.poll(labelOpacity).toBe(0);
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  await field.click();
  await expect.poll(labelOpacity).toBe(1);
  // Leaving the field empty brings the error and hides the label; leaving it with "ada" below
  // keeps the label.
  await userEvent.keyboard('{Tab}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Email is required!');
  await expect.poll(labelOpacity).toBe(0);
  await field.fill('ada');
  await userEvent.keyboard('{Tab}');
  await expect.poll(labelOpacity).toBe(1);
});

test('a password is masked until it is asked for, and asking leaves the focus in the field', async () => {
  const onBlur = vi.fn<() => void>();
  // `uppercase` is set as well, to show that a password still isn't capitalised.
  await render(<Form password uppercase onBlur={onBlur} />, { wrapper: Kit });
  // Found by its placeholder, since a password input has no textbox role.
  const password = page.getByPlaceholder('Your address');
  await password.fill('secret');
  expect(password.element()).toHaveAttribute('type', 'password');
  expect(password.element()).toHaveAttribute('autocapitalize', 'none');
  await page.getByRole('button', { name: 'Show password' }).click();
  expect(password.element()).not.toHaveAttribute('type', 'password');
  await expect.element(password).toHaveFocus();
  expect(password.element()).toHaveValue('secret');
  // A focus that left and came back would pass the check above, but not this one.
  expect(onBlur).not.toHaveBeenCalled();
  await page.getByRole('button', { name: 'Hide password' }).click();
  expect(password.element()).toHaveAttribute('type', 'password');
});

test('a busy field shows that in place of its buttons', async () => {
  await render(<Form password showArrow showLoader />, { wrapper: Kit });
  await expect.element(page.getByRole('progressbar')).toBeVisible();
  await expect.element(page.getByRole('button')).not.toBeInTheDocument();
});
