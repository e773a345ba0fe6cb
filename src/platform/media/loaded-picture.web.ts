/** Uses a picture as an image element has it, which runs and fetches nothing that a drawing may ask for. */
export async function withLoadedPicture<Result>(file: Blob, use: (picture: HTMLImageElement) => Result | Promise<Result>) {
  const address = URL.createObjectURL(file);
  const picture = new Image();
  try {
    await new Promise((done, failed) => {
      picture.onload = done;
      picture.onerror = () => failed(new Error('This file is no picture.'));
      picture.src = address;
    });
    return await use(picture);
  } finally {
    URL.revokeObjectURL(address);
  }
}
