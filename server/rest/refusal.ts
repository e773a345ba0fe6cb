/** An answer other than success. Its message is for the person: clients show it as it stands. */
export class Refusal extends Error {
  readonly name = 'Refusal';
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

export const notFound = (what: string) => new Refusal(404, `${what} not found`);
export const forbidden = (message = "You can't do that.") => new Refusal(403, message);
export const badRequest = (message: string) => new Refusal(400, message);
