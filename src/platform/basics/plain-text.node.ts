export { decodeHTMLStrict as plainText } from 'entities/decode';
