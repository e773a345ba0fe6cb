/** Browsers know the names of all signs, so that no table of them has to be loaded. Only signs are read: nothing becomes an element. */
export function plainText(source: string): string {
  const text = source.replace(/&(?!#?\w{1,40};)/g, '&amp;').replaceAll('<', '&lt;');
  return new DOMParser().parseFromString(`<body>${text}`, 'text/html').body.textContent ?? '';
}
