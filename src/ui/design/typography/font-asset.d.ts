declare module '*.ttf' {
  /** The bundler's own handle: a number on phones, an address in the browser. */
  const asset: number | string;
  export default asset;
}

declare module '*.woff2' {
  const asset: number | string;
  export default asset;
}
