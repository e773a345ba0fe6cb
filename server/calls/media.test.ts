import { expect, it } from 'vitest';
import { ReceiverEstimatedMaxBitrate, RTCPeerConnection, RtcpPayloadSpecificFeedback } from 'werift';
import { Media, type Source } from './media';

/** Somebody who gets the pictures. */
async function viewer(source: Source) {
  const client = new RTCPeerConnection();
  client.addTransceiver('video', { direction: 'recvonly' });
  await client.setLocalDescription(await client.createOffer());
  const media = new Media();
  media.send(source);
  await media.answer(client.localDescription?.sdp ?? '');
  const { connection } = media as unknown as { connection: RTCPeerConnection };
  return {
    /** what their browser says of their line, in kilobits a second */
    takes(brMantissa: number) {
      const told = new ReceiverEstimatedMaxBitrate({ brExp: 10, brMantissa, ssrcNum: 1, ssrcFeedbacks: [1] });
      const feedback = ReceiverEstimatedMaxBitrate.deSerialize(told.serialize());
      for (const { onRtcp } of connection.dtlsTransports) onRtcp.execute(new RtcpPayloadSpecificFeedback({ feedback }));
    },
    stopsLooking: () => media.stopSending(source),
    close: () => Promise.all([client.close(), media.close()]),
  };
}

it('tells a camera how much the slowest line takes, of those who look at it', async () => {
  const told: unknown[] = [];
  const sendRtcp = async ([{ feedback }]: [{ feedback: ReceiverEstimatedMaxBitrate }]) => {
    const { brExp, brMantissa, ssrcFeedbacks } = ReceiverEstimatedMaxBitrate.deSerialize(feedback.serialize());
    told.push([brExp, brMantissa, ssrcFeedbacks]);
  };
  const camera = { kind: 'video', tracks: [], trackBySSRC: { 7: {} }, dtlsTransport: { sendRtcp } };
  const source = { stream: 'camera', receiver: camera as unknown as Source['receiver'] };
  const [quick, slow] = [await viewer(source), await viewer(source)];
  quick.takes(2000);
  slow.takes(90);
  quick.takes(2100);
  slow.stopsLooking();
  quick.takes(2200);
  expect(told).toEqual([2000, 90, 90, 2200].map((kilobits) => [10, kilobits, [7]]));
  await Promise.all([quick.close(), slow.close()]);
});
