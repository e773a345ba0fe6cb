import {
  MediaStream,
  PictureLossIndication,
  ReceiverEstimatedMaxBitrate,
  RTCPeerConnection,
  type RTCRtpReceiver,
  type RtcpPacket,
  RtcpPayloadSpecificFeedback,
  useSdesRTPStreamId,
} from 'werift';

/** What somebody sends; the others get it under the name `stream`. */
export type Source = { stream: string; receiver: RTCRtpReceiver };

/** How much the lines of those who get it can take, as their browsers estimate it, in bits a second. */
const estimates = new WeakMap<Source, Map<Media, ReceiverEstimatedMaxBitrate>>();

/**
 * The one peer connection of a participant. All offers come from the client. It keeps sections open for what it may get;
 * whatever is sent to it takes one of them for good: a used one could not carry on with another's packet numbers.
 */
export class Media {
  private readonly connection = new RTCPeerConnection({
    iceServers: [],
    // The client alone looks for ways to the server, also after its address has changed. With both looking, the library never notices that
    // the new way is open, and falls silent after half a minute.
    iceLite: true,
    headerExtensions: { video: [useSdesRTPStreamId()] },
  });
  private readonly waiting = new Set<Source>();
  /** with what ends it */
  private readonly sending = new Map<Source, () => void>();

  async answer(offer: string) {
    await this.connection.setRemoteDescription({ type: 'offer', sdp: withAddress(largestPictureOnly(offer)) });
    for (const section of this.sections('sendonly')) section.setDirection('sendonly');
    for (const source of this.waiting) this.assign(source);
    await this.connection.setLocalDescription(await this.connection.createAnswer());
    return this.connection.localDescription?.sdp;
  }

  /** of all that the client sends */
  receivers() {
    return new Set(this.sections('recvonly').map(({ receiver }) => receiver));
  }

  /** Begins with the answer to the next offer. */
  send(source: Source) {
    this.waiting.add(source);
  }

  stopSending(source: Source) {
    this.waiting.delete(source);
    this.sending.get(source)?.();
    this.sending.delete(source);
  }

  /** How many sections the next offer has to add; nothing when no offer is needed. */
  lacking() {
    const count = (kind: 'audio' | 'video') => {
      const wanted = [...this.waiting].filter(({ receiver }) => receiver.kind === kind).length;
      return Math.max(0, wanted - this.open().filter((section) => section.kind === kind).length);
    };
    return this.waiting.size ? { numAudios: count('audio'), numVideos: count('video') } : undefined;
  }

  close() {
    for (const stop of this.sending.values()) stop();
    return this.connection.close();
  }

  private assign(source: Source) {
    const section = this.open().find(({ kind }) => kind === source.receiver.kind);
    if (!section) return;
    const { sender, dtlsTransport } = section;
    sender.setStreams([new MediaStream({ id: source.stream })]);
    const subscriptions = [
      ...source.receiver.tracks.map((track) =>
        track.onReceiveRtp.subscribe((packet) => {
          const copy = packet.clone();
          copy.header.extensions = [];
          sender.sendRtp(copy);
        }),
      ),
      dtlsTransport.onRtcp.subscribe((packet) => {
        if (asksForWholePicture(packet, sender.ssrc)) requestWholePicture(source.receiver);
        const estimate = estimateIn(packet);
        if (estimate && source.receiver.kind === 'video') this.passOn(source, estimate);
      }),
    ];
    this.waiting.delete(source);
    this.sending.set(source, () => {
      estimates.get(source)?.delete(this);
      for (const { unSubscribe } of subscriptions) unSubscribe();
    });
  }

  /** On a slow line a smaller picture comes, instead of one that stands still: whoever sends it goes by the slowest. */
  private passOn(source: Source, estimate: ReceiverEstimatedMaxBitrate) {
    const all = estimates.get(source) ?? new Map<Media, ReceiverEstimatedMaxBitrate>();
    estimates.set(source, all.set(this, estimate));
    const { brExp, brMantissa } = [...all.values()].reduce((least, one) => (one.bitrate < least.bitrate ? one : least));
    const ssrcFeedbacks = Object.keys(source.receiver.trackBySSRC).map(Number);
    const feedback = new ReceiverEstimatedMaxBitrate({ brExp, brMantissa, ssrcFeedbacks, ssrcNum: ssrcFeedbacks.length });
    source.receiver.dtlsTransport.sendRtcp([new RtcpPayloadSpecificFeedback({ feedback })]).catch(() => {});
  }

  private sections(direction: 'sendonly' | 'recvonly') {
    return this.connection.getTransceivers().filter(({ offerDirection }) => offerDirection === direction);
  }

  private open() {
    return this.sections('sendonly').filter(({ sender }) => !sender.streamId);
  }
}

/** The library's own event for it misses those of a client that sends pictures as well. */
const asksForWholePicture = (packet: RtcpPacket, ssrc: number) =>
  packet instanceof RtcpPayloadSpecificFeedback && packet.feedback instanceof PictureLossIndication && packet.feedback.mediaSsrc === ssrc;

const estimateIn = (packet: RtcpPacket) =>
  packet instanceof RtcpPayloadSpecificFeedback && packet.feedback instanceof ReceiverEstimatedMaxBitrate ? packet.feedback : undefined;

function requestWholePicture(receiver: RTCRtpReceiver) {
  for (const ssrc of Object.keys(receiver.trackBySSRC)) receiver.sendRtcpPLI(Number(ssrc));
}

/** The library gives up when it knows no address of the client. Any will do, as the client looks for the server itself. */
const withAddress = (offer: string) => offer.replace(/^a=ice-pwd:.*\r\n/m, '$&a=candidate:1 1 udp 1 127.0.0.1 9 typ host\r\n');

/** A camera offered in several sizes is taken in the last, the largest. */
const largestPictureOnly = (offer: string) => offer.replace(/(a=rid:.*\r\n)+(?=a=rid:)/g, '').replace(/(a=simulcast:send ).*;/g, '$1');
