/*
 * Drives the sheets in a browser by pointer, keyboard and state, and checks that they come and go
 * as their caller wants and keep focus and typed text. Three tests share Screen as the caller; the
 * other three have a small caller of their own, whose state decides which sheet is visible. What
 * Screen is told goes into `closed`, which is cleared before each test. `setVisible` and `load`
 * are filled in while a component renders, so a test can call them only after its first render.
 */
import { useRef, useState } from 'react';
import { Text, TextInput, View } from 'react-native';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useEntry } from '@/platform/focus/focus-scope';
import { Touchable } from '@/platform/screen/touchable';
import { drag } from '../../../../test/drag';
import { Kit } from '../../../../test/kit';
import { BottomContainerModal } from './BottomContainerModal';
import { BottomSheetModal } from './BottomSheetModal';
import { SheetScrollView } from './SheetScrollView';

const closed = vi.fn<() => void>();
beforeEach(() => closed.mockClear());
// Ten openings with their animations take a busy machine a while.
vi.setConfig({ testTimeout: 60_000 });

const button = (name: string) => page.getByRole('button', { name, exact: true });
const heading = page.getByRole('heading', { name: 'Mute' });

/**
 * Lets a test change its mind as the caller would, without a press and without going through
 * `close`.
 */
let setVisible: (isVisible: boolean) => void;
function Screen({ kind: Sheet }: { kind: typeof BottomSheetModal | typeof BottomContainerModal }) {
  const [isVisible, set] = useState(false);
  setVisible = set;
  // Serves as both `onClose` and `onRequestClose`, so a sheet that told both about one closing
  // would be counted twice.
  const close = () => {
    closed();
    set(false);
  };
  return (
    <View style={{ flex: 1 }}>
      <Touchable onPress={() => set(true)}>
        <Text>Open</Text>
      </Touchable>
      <Sheet visible={isVisible} onClose={close} onRequestClose={close} headerTitle="Mute" isRenderBackdrop animationDuration={60}>
        <SheetScrollView style={{ height: 200 }}>
          <Text>For an hour</Text>
        </SheetScrollView>
      </Sheet>
    </View>
  );
}

const show = (kind: Parameters<typeof Screen>[0]['kind']) =>
  render(
    <Kit>
      <Screen kind={kind} />
    </Kit>,
  );

/**
 * The order matters: the slide-up test takes the first four. The fifth sets the state directly, so
 * a call counted after it can come only from the sheet itself.
 */
const ways: [string, () => unknown][] = [
  ['the close button', () => button('Close').click()],
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['a flick', () => drag(heading.element(), { y: 240, speed: 3000 })],
  ['a tap beside it', () => userEvent.click(document.body, { position: { x: 200, y: 200 } })],
  ['its caller', () => setVisible(false)],
];

test('a bottom sheet opens again however it was closed, and says once that it has gone', async () => {
  await show(BottomSheetModal);
  // Ten rounds over five ways use each way twice; round 7, for instance, takes 7 % 5 = 2, the
  // flick. The second pass shows that no way of closing spoils a later opening.
  for (let round = 0; round < 10; round += 1) {
    const [way, close] = ways[round % ways.length] as (typeof ways)[number];
    await button('Open').click();
    await expect.element(heading, { message: `opened after ${round} times` }).toBeVisible();
    // An element counts as visible even while it lies below the edge of the screen, so the
    // position tells when the sheet has come up far enough to be closed.
    await expect.poll(() => heading.element().getBoundingClientRect().top).toBeLessThan(700);
    await close();
    await expect.element(heading, { message: `closed by ${way}` }).not.toBeInTheDocument();
    // The count runs on through the rounds and isn't cleared, so a call too many would also upset
    // the rounds that follow.
    await expect.poll(() => closed.mock.calls.length, { message: way }).toBe(round + 1);
  }
});

test('a bottom sheet whose caller changes its mind ends where the caller wants it', async () => {
  await show(BottomSheetModal);
  setVisible(true);
  // Both calls fall into one task and React batches them, so the sheet is never rendered open. The
  // wait gives a late opening time to show itself.
  setVisible(false);
  await new Promise((go) => setTimeout(go, 400));
  await expect.element(heading).not.toBeInTheDocument();
  setVisible(true);
  await expect.element(heading).toBeVisible();
  setVisible(false);
  // 20 ms is less than the animation's 60, so the sheet is asked back while it is still on its way
  // out.
  await new Promise((go) => setTimeout(go, 20));
  setVisible(true);
  await new Promise((go) => setTimeout(go, 600));
  await expect.element(heading).toBeVisible();
  // Also about the moment in which it has gone.
  for (let ms = 40; ms < 100; ms += 6) {
    // The waits go from 40 to 94 ms in steps of 6, on both sides of the 60 ms that the animation
    // takes. One of them should fall close to the moment of unmounting.
    setVisible(false);
    await new Promise((go) => setTimeout(go, ms));
    setVisible(true);
    await new Promise((go) => setTimeout(go, 150));
    await expect.element(heading, { message: `opened again after ${ms} ms` }).toBeVisible();
  }
  await button('Close').click();
  await expect.element(heading).not.toBeInTheDocument();
});

/**
 * One flag drives both sheets, so a single render closes the first and opens the second. The first
 * takes 300 ms to leave, the second 60, which makes the change-over long enough to go wrong. The
 * written text stands outside both sheets and can be read whichever is open.
 */
function Two() {
  const [isFirst, setFirst] = useState(true);
  const [text, setText] = useState('');
  return (
    <>
      <BottomSheetModal visible={isFirst} animationDuration={300} headerTitle="First">
        <Touchable onPress={() => setFirst(false)}>
          <Text>Next</Text>
        </Touchable>
      </BottomSheetModal>
      <BottomSheetModal visible={!isFirst} animationDuration={60} headerTitle="Second">
        <Form onText={setText} />
      </BottomSheetModal>
      <Text>{`written: ${text}`}</Text>
    </>
  );
}

/**
 * The text is kept in here until it is submitted, so a remount would empty it and Submit would
 * hand over an empty string.
 */
function Form({ onText }: { onText: (text: string) => void }) {
  const [text, setText] = useState('');
  return (
    <>
      <TextInput aria-label="Passphrase" value={text} onChangeText={setText} />
      <Touchable onPress={() => onText(text)}>
        <Text>Submit</Text>
      </Touchable>
    </>
  );
}

test('what is written in a sheet stays while the one before it leaves', async () => {
  await render(
    <Kit>
      <Two />
    </Kit>,
  );
  await button('Next').click();
  await page.getByLabelText('Passphrase').fill('plum jam');
  // Submit waits until the first sheet is gone, since its removal is what could mount the second
  // one anew.
  await expect.element(page.getByRole('heading', { name: 'First' })).not.toBeInTheDocument();
  await button('Submit').click();
  await expect.element(page.getByText('written: plum jam')).toBeInTheDocument();
});

function Retry() {
  const [sheet, setSheet] = useState<'question' | 'work' | null>(null);
  // Refused at once, as by a device that needs no time for it.
  const submit = () => {
    setSheet('work');
    // A microtask runs before any animation can end, so the question is wanted again while its
    // sheet has had no time to leave.
    queueMicrotask(() => setSheet('question'));
  };
  return (
    <>
      <Touchable onPress={() => setSheet('question')}>
        <Text>Restore</Text>
      </Touchable>
      <BottomSheetModal visible={sheet === 'work'} headerTitle="Restoring" />
      <BottomSheetModal visible={sheet === 'question'} headerTitle="Enter Passphrase">
        <Entry onSubmit={submit} />
      </BottomSheetModal>
    </>
  );
}

function Entry({ onSubmit }: { onSubmit: () => void }) {
  const field = useRef<TextInput>(null);
  useEntry(field, true);
  // The field is uncontrolled: what is typed lives in it alone, so an empty value shows that it
  // was mounted anew.
  return <TextInput ref={field} aria-label="Passphrase" onSubmitEditing={onSubmit} />;
}

test('a sheet that asks once more has the keyboard in its empty field', async () => {
  await render(
    <Kit>
      <Retry />
    </Kit>,
  );
  const field = page.getByRole('textbox', { name: 'Passphrase' });
  await button('Restore').click();
  await expect.element(field).toHaveFocus();
  // The keys go to whatever has the focus, not to a chosen element. A second wrong answer shows
  // that coming back works more than once.
  for (const wrong of ['plum jam', 'on toast']) {
    await userEvent.keyboard(`${wrong}{Enter}`);
    await expect.element(field).toHaveValue('');
    await expect.element(field).toHaveFocus();
  }
  // A space would press a button that had the focus, so this text arrives whole only if the field
  // has it.
  await userEvent.keyboard('a b c');
  await expect.element(field).toHaveValue('a b c');
});

/** Its content comes when `load` is called, as code over the line does. */
function Loading() {
  const [isOpen, setOpen] = useState(false);
  const [isLoaded, setLoaded] = useState(false);
  load = () => setLoaded(true);
  return (
    <>
      <Touchable onPress={() => setOpen(true)}>
        <Text>Attach</Text>
      </Touchable>
      <BottomSheetModal label="Attach" visible={isOpen} onClose={() => setOpen(false)}>
        {isLoaded && (
          <Touchable>
            <Text>Photo</Text>
          </Touchable>
        )}
      </BottomSheetModal>
    </>
  );
}
/**
 * May stand below Loading, because that assigns it when it renders, long after the module has run.
 */
let load: () => void;

test('what comes into an open sheet only later has the focus then', async () => {
  await render(
    <Kit>
      <Loading />
    </Kit>,
  );
  (button('Attach').element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('dialog', { name: 'Attach' })).toBeVisible();
  // Called once the dialog is up; earlier, the content would be there at the opening and the late
  // case would go untested.
  load();
  await expect.element(button('Photo')).toHaveFocus();
});

test('a slide-up sheet asks to be closed by its button, Escape, a tap above it and a flick of its header', async () => {
  await show(BottomContainerModal);
  // Leaves out the caller's own way: it changes the state without asking, so `closed` would have
  // nothing to count.
  for (const [way, close] of ways.slice(0, 4)) {
    closed.mockClear();
    await button('Open').click();
    await expect.element(heading).toBeVisible();
    await expect.poll(() => heading.element().getBoundingClientRect().top).toBeLessThan(600);
    await close();
    await expect.element(heading, { message: way }).not.toBeInTheDocument();
    expect(closed, way).toHaveBeenCalledTimes(1);
    // The keyboard is where it was.
    await expect.element(button('Open'), { message: way }).toHaveFocus();
  }
});
