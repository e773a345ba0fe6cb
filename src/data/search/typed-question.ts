const QUIET_MS = 300;

/** Asks once the typing pauses. However long an answer takes, only the one to the newest question is wanted. */
export class TypedQuestion {
  private newest = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** `isWanted` turns false as soon as a newer question is asked, or this one is dropped. */
  constructor(private readonly answer: (text: string, isWanted: () => boolean) => Promise<void>) {}

  type = (text: string) => {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      const question = ++this.newest;
      void this.answer(text, () => question === this.newest);
    }, QUIET_MS);
  };

  /** What is being answered may still be shown. */
  cancel = () => clearTimeout(this.timer);

  drop = () => {
    this.newest++;
    this.cancel();
  };
}
