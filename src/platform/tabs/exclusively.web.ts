/** The app may be open in several tabs, which share everything that is stored. */
export const exclusively = async <Result>(name: string, task: () => Promise<Result>): Promise<Result> =>
  navigator.locks.request(`mivra:${name}`, task);
