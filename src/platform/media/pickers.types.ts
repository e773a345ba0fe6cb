/** What a person chose in the photo library or took with the camera. Only its address is certain. */
export type PickedAsset = { uri: string; fileName?: string; type?: string; fileSize?: number; width?: number; height?: number };
export type PickedDocument = { uri: string; name?: string; type?: string; size?: number };

export type PickOptions = {
  kinds: ('photo' | 'video')[];
  quality?: number;
  /** how many may be chosen; 1 unless it says otherwise */
  selectionLimit?: number;
};

/** Each asks the person. Whoever leaves without a choice has chosen nothing; a picker that can't be opened throws. */
export type Pickers = {
  /** Whether the app has to ask for camera and photos itself. Browsers ask when one of them is opened. */
  needPermission: boolean;
  library(options: PickOptions): Promise<PickedAsset[]>;
  camera(options: PickOptions): Promise<PickedAsset[]>;
  documents(options: { allowMultiSelection: boolean }): Promise<PickedDocument[]>;
};
