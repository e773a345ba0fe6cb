/*
 * Draws nothing in a browser, so whoever asks must do without a picture.
 */
import type { DrawPdfPage } from './pdf-page.types';

export const drawPdfPage: DrawPdfPage = async () => undefined;
