/** Whether a person has the app in front of them. */
export type AppStateName = 'active' | 'inactive' | 'background';
export type AppState = {
  current(): AppStateName;
  /** Gives back the function that ends the listening. */
  onChange(listener: (state: AppStateName) => void): () => void;
};
