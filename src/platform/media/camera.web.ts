/*
 * Shows a modal dialog with the live camera picture and gives back one photo or video as a `File`,
 * or `undefined` when it is left. The exported function turns a ringing call into an abort signal
 * for `take`, which asks for the stream, builds the dialog and waits on one promise. Shutter,
 * Cancel, Escape, the way back and the call can each settle it, and the first to do so wins. Then
 * the stream is stopped and the dialog removed, also after a failure.
 */
import { events } from '../basics/events';
import { onBack } from '../screen/back.web';

type Kind = 'photo' | 'video';

const button = (label: string, text: string, style: string) => {
  const element = Object.assign(document.createElement('button'), { type: 'button', textContent: text });
  element.setAttribute('aria-label', label);
  element.style.cssText = `border:0;cursor:pointer;font:600 16px system-ui;color:#fff;background:none;padding:12px;min-width:88px;${style}`;
  return element;
};
const SHUTTER = 'width:68px;height:68px;min-width:0;border-radius:34px;border:4px solid #fff;outline-offset:4px;';

async function photograph(video: HTMLVideoElement): Promise<File> {
  const canvas = new OffscreenCanvas(video.videoWidth, video.videoHeight);
  canvas.getContext('2d')?.drawImage(video, 0, 0);
  return new File([await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.92 })], 'photo.jpg', { type: 'image/jpeg' });
}

/**
 * Records from this moment on and returns the function that ends it and gives the file.
 */
function film(stream: MediaStream) {
  const type = ['video/mp4', 'video/webm'].find((known) => MediaRecorder.isTypeSupported(known)) ?? '';
  const recorder = new MediaRecorder(stream, { mimeType: type });
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => pieces.push(data);
  recorder.start(1000);
  return () =>
    new Promise<File>((done) => {
      // `onstop` comes after the last piece, so the file is whole. Without the six characters of
      // `video/` the type is the ending: `video/webm` gives `video.webm`.
      recorder.onstop = () => done(new File(pieces, `video.${type.slice(6)}`, { type }));
      recorder.stop();
    });
}

/**
 * The camera's own screen, which phones bring along and computers don't. Gives nothing when it is left without a picture. It gives way
 * to a call, also to one that comes while it opens.
 */
export async function takeWithCamera(kind: Kind): Promise<File | undefined> {
  // Listens before the camera is asked for, as a call may ring while that request still waits.
  const call = new AbortController();
  const ignoreCalls = events.on('callRings', () => call.abort());
  try {
    return await take(kind, call.signal);
  } finally {
    ignoreCalls();
  }
}

async function take(kind: Kind, call: AbortSignal): Promise<File | undefined> {
  const stream = await navigator.mediaDevices.getUserMedia({
    video: { facingMode: 'environment', width: { ideal: 1920 }, height: { ideal: 1080 } },
    audio: kind === 'video',
  });
  const dialog = document.createElement('dialog');
  dialog.setAttribute('aria-label', kind === 'photo' ? 'Take a photo' : 'Record a video');
  dialog.style.cssText =
    'border:0;padding:0;margin:0;width:100vw;height:100vh;max-width:none;max-height:none;background:#000;display:flex;flex-direction:column';
  const video = Object.assign(document.createElement('video'), { srcObject: stream, muted: true, playsInline: true, autoplay: true });
  video.style.cssText = 'flex:1;min-height:0;width:100%;object-fit:contain';
  const bar = document.createElement('div');
  bar.style.cssText = 'display:flex;align-items:center;justify-content:space-between;padding:16px 24px 24px';
  const cancel = button('Cancel', 'Cancel', '');
  const shutter = button(
    kind === 'photo' ? 'Take photo' : 'Start recording',
    '',
    `${SHUTTER}background:${kind === 'photo' ? '#fff' : '#e33'}`,
  );
  // An empty counterpart to Cancel, with the same least width, so that `space-between` keeps the
  // shutter in the middle.
  const balance = Object.assign(document.createElement('span'), { ariaHidden: 'true' });
  balance.style.minWidth = '88px';
  bar.append(cancel, shutter, balance);
  dialog.append(video, bar);
  document.body.append(dialog);
  dialog.showModal();
  // There is nothing to take until the first picture has come.
  shutter.disabled = true;
  video.onloadeddata = () => {
    shutter.disabled = false;
    shutter.focus();
  };

  let ignoreBack = () => {};
  try {
    return await new Promise<File | undefined>((done, failed) => {
      let finish: (() => Promise<File>) | undefined;
      cancel.onclick = () => done(undefined);
      dialog.oncancel = () => done(undefined);
      ignoreBack = onBack(() => {
        done(undefined);
        return true;
      }, true);
      // What was filmed until then is kept.
      call.onabort = () => (finish ? void finish().then(done, failed) : done(undefined));
      // A signal that was aborted while the stream was awaited sends no further event, so its
      // state is read once here.
      if (call.aborted) done(undefined);
      shutter.onclick = () => {
        if (kind === 'photo') return void photograph(video).then(done, failed);
        // `finish` is set only while a film runs: a second press then ends it, and a call knows
        // that there is something to keep.
        if (finish) return void finish().then(done, failed);
        finish = film(stream);
        shutter.setAttribute('aria-label', 'Stop recording');
        shutter.style.borderRadius = '16px';
      };
    });
  } finally {
    ignoreBack();
    // Releases the camera and microphone, and only now, since photo and film are both taken from
    // the running stream.
    for (const track of stream.getTracks()) track.stop();
    dialog.remove();
  }
}
