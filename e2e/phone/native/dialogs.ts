import type { Host } from './host';

export type Dialog = { title: string; message?: string; buttons: { text: string; press(): void }[] };

/** The phone's own dialogs: what they say, and their buttons. The newest lies on top. */
export function createDialogs(host: Host) {
  const shown: Dialog[] = [];
  function show(title: string, message: string | undefined, buttons: { text?: string; press(): void }[]) {
    const dialog: Dialog = { title, message, buttons: [] };
    dialog.buttons = buttons.flatMap(({ text, press }) =>
      text === undefined
        ? []
        : {
            text,
            press() {
              shown.splice(shown.indexOf(dialog), 1);
              host.later(press, 0);
            },
          },
    );
    shown.push(dialog);
  }
  type Config = { title: string; message?: string; buttonPositive?: string; buttonNegative?: string; buttonNeutral?: string };
  const modules = {
    DialogManagerAndroid: {
      getConstants: () => ({
        buttonClicked: 'buttonClicked',
        dismissed: 'dismissed',
        buttonPositive: -1,
        buttonNegative: -2,
        buttonNeutral: -3,
      }),
      showAlert(config: Config, _failed: () => void, act: (action: string, button: number) => void) {
        const texts = [config.buttonPositive, config.buttonNegative, config.buttonNeutral];
        show(
          config.title,
          config.message,
          texts.map((text, index) => ({ text, press: () => act('buttonClicked', -1 - index) })),
        );
      },
    },
    AlertManager: {
      alertWithArgs(
        { title, message, buttons }: { title: string; message?: string; buttons: Record<string, string>[] },
        act: (button: number, text: string) => void,
      ) {
        const named = buttons.length ? buttons.flatMap((button) => Object.entries(button)) : [['0', 'OK'] as const];
        show(
          title,
          message,
          named.map(([index, text]) => ({ text, press: () => act(Number(index), '') })),
        );
      },
    },
  };
  const ask = (question: string) => new Promise<void>((done) => show(question, undefined, [{ text: 'Allow', press: done }]));
  return { shown, modules, ask };
}
