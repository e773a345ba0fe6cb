export type Network = {
  isReachable(): boolean;
  /** Calls back on each change; gives back the function that ends it. */
  onChange(listener: (reachable: boolean) => void): () => void;
};
