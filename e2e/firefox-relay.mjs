#!/usr/bin/env node
// Playwright starts this in Firefox's place. It starts the real one (FIREFOX_PATH) and hands on all that the two say to each other, but for
// the one command without which Playwright opens no window and which Firefox doesn't know: its colour scheme then stays as it is.
import { spawn } from 'node:child_process';
import { WebSocket, WebSocketServer } from 'ws';

const UNKNOWN = 'emulation.setMediaFeaturesOverride';
const ADDRESS = /WebDriver BiDi listening on (ws:\S+)/;

const firefox = spawn(process.env.FIREFOX_PATH ?? 'firefox', process.argv.slice(2), { stdio: ['ignore', 'inherit', 'pipe'] });
firefox.on('error', (failure) => {
  console.error(failure.message);
  process.exit(1);
});
firefox.on('exit', (code) => process.exit(code ?? 1));
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => firefox.kill(signal));

firefox.stderr.on('data', (text) => {
  const address = ADDRESS.exec(text)?.[1];
  if (!address) return process.stderr.write(text);
  const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  relay.on('listening', () => console.error(`WebDriver BiDi listening on ws://127.0.0.1:${relay.address().port}`));
  relay.on('connection', (driver, { url }) => {
    const browser = new WebSocket(address + url, { perMessageDeflate: false });
    const isOpen = new Promise((done) => browser.on('open', done));
    driver.on('message', async (data) => {
      const text = data.toString();
      const { id, method } = JSON.parse(text);
      if (method === UNKNOWN) return driver.send(JSON.stringify({ type: 'success', id, result: {} }));
      await isOpen;
      browser.send(text);
    });
    browser.on('message', (data) => driver.send(data.toString()));
    browser.on('error', (failure) => console.error(failure.message));
    browser.on('close', () => driver.close());
    driver.on('close', () => browser.close());
  });
});
