/*
 * Makes photos, a video, a song and plain files in memory, each as a name with its bytes, ready to
 * be attached. Pictures and video are drawn on a canvas in the given page, since that takes a
 * browser, and their bytes come back as text or numbers. Sound and plain files are put together in
 * Node without a page.
 */
import type { Page } from 'playwright';

export type Made = { name: string; buffer: Buffer };

/** A photo with a number on it, as a camera would name it. */
export async function makePhoto(page: Page, number: number, width = 1600, height = 1200): Promise<Made> {
  // The function runs in the page and can't see the variables out here, so the three values are
  // passed in.
  const address = await page.evaluate(
    ([number, width, height]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
      const sky = pen.createLinearGradient(0, 0, width, height);
      // The number sets the colours: 1 runs from hue 47 to 127, 2 from 94 to 174.
      sky.addColorStop(0, `hsl(${number * 47}, 80%, 65%)`);
      sky.addColorStop(1, `hsl(${number * 47 + 80}, 60%, 30%)`);
      pen.fillStyle = sky;
      pen.fillRect(0, 0, width, height);
      pen.fillStyle = '#fff';
      pen.font = `${height / 2}px sans-serif`;
      pen.textAlign = 'center';
      pen.fillText(String(number), width / 2, height * 0.68);
      return canvas.toDataURL('image/jpeg', 0.9);
    },
    [number, width, height] as const,
  );
  return { name: `DSC_${number}.JPG`, buffer: Buffer.from(address.split(',')[1] ?? '', 'base64') };
}

/** The same as a phone writes it that is held upright: it lies on its side, and says so in the camera's notes. */
export function heldUpright({ name, buffer }: Made): Made {
  const notes = 'Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0';
  const head = Buffer.from(`\xff\xd8\xff\xe1\0${String.fromCharCode(notes.length + 2)}${notes}`, 'latin1');
  // The first two bytes are left out because the new head brings its own start of a JPEG.
  return { name, buffer: Buffer.concat([head, buffer.subarray(2)]) };
}

/** A second of a circle that moves. */
export async function makeVideo(page: Page): Promise<Made> {
  const content = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 360 });
    const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm' });
    const pieces: Blob[] = [];
    recorder.ondataavailable = ({ data }) => pieces.push(data);
    // The promise exists before `stop` is called, so the end can't be missed, and the last piece
    // of data comes before it.
    const ended = new Promise((done) => {
      recorder.onstop = done;
    });
    recorder.start();
    // 25 pictures, 40 ms apart, make the second. The centre moves from 100 to 532, so the circle
    // stays inside the width of 640.
    for (let frame = 0; frame < 25; frame++) {
      pen.fillStyle = '#246';
      pen.fillRect(0, 0, 640, 360);
      pen.fillStyle = '#fc3';
      pen.beginPath();
      pen.arc(100 + frame * 18, 180, 60, 0, 7);
      pen.fill();
      await new Promise((done) => setTimeout(done, 40));
    }
    recorder.stop();
    await ended;
    return [...new Uint8Array(await new Blob(pieces).arrayBuffer())];
  });
  return { name: 'lake.webm', buffer: Buffer.from(content) };
}

/** Seconds of a tone that swells, uncompressed. */
export function makeSong(name: string, seconds: number): Made {
  const rate = 8000;
  const samples = Buffer.alloc(seconds * rate * 2);
  // The loudness rises from 0 towards 30,000, which stays below the 32,767 that a signed 16-bit
  // sample can hold.
  for (let at = 0; at < seconds * rate; at++)
    samples.writeInt16LE(Math.round(30_000 * (at / (seconds * rate)) * Math.sin((at * 440 * 2 * Math.PI) / rate)), at * 2);
  const head = Buffer.alloc(44);
  head.write('RIFF', 0);
  // A RIFF size doesn't count its own first eight bytes: 44 of head less 8 gives 36.
  head.writeUInt32LE(36 + samples.length, 4);
  head.write('WAVEfmt ', 8);
  for (const [at, value] of [16, 0x10001, rate, rate * 2, 0x100002].entries()) head.writeUInt32LE(value, 16 + at * 4);
  head.write('data', 36);
  head.writeUInt32LE(samples.length, 40);
  return { name, buffer: Buffer.concat([head, samples]) };
}

/**
 * The text is repeated up to the size, whatever the name promises; a size of 0 gives an empty
 * file.
 */
export const makeFile = (name: string, size: number): Made => ({
  name,
  buffer: Buffer.alloc(size, 'what the lake knows '),
});
