/** Draws a PDF's first page for a list. Gives the picture's path, or nothing where that can't be done. */
export type DrawPdfPage = (pdf: string, target: string, size: number) => Promise<string | undefined>;
