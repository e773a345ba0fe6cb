/*
 * Gives the PDF itself on iOS; elsewhere the native module draws into a square of `size`, and
 * without the module there is no picture.
 */
import { requireOptionalNativeModule } from 'expo';
import { Platform } from 'react-native';
import type { DrawPdfPage } from './pdf-page.types';

type PdfThumbnailModule = { render(pdf: string, target: string, width: number, height: number): Promise<string> };
const module = requireOptionalNativeModule<PdfThumbnailModule>('PdfThumbnail');

/** iOS shows a PDF wherever it shows a picture. */
export const drawPdfPage: DrawPdfPage = async (pdf, target, size) =>
  Platform.OS === 'ios' ? pdf : module?.render(pdf, target, size, size);
