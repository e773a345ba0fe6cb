export { webStreams as fileStreams } from './web-crypto-streams';
