import type { DriveTroubles } from './files/cloud-folders';
import type { Runtime } from './runtime';

/** What can go wrong, on purpose. Only for those who hold the running server in their own process. */
export class Controls {
  private refusals: { status: number; path: string }[] = [];
  private answersToLose = 0;

  /** the clouds that stand in for people's own drives */
  readonly drive: DriveTroubles = { isShared: false, answersAfterMs: 0, uploads: [] };
  private running?: Runtime;

  constructor(
    private readonly launch: (port: number, controls: Controls) => Promise<Runtime>,
    public port: number,
  ) {}

  private get runtime(): Runtime {
    if (!this.running) throw new Error('The server is stopped.');
    return this.running;
  }

  async start() {
    this.running = await this.launch(this.port, this);
    this.port = this.running.port;
  }

  /** The server is out of reach until `start`; its data stays. */
  async stop() {
    const runtime = this.running;
    this.running = undefined;
    await runtime?.close();
  }

  async restart() {
    await this.stop();
    await this.start();
  }

  /** Cuts the channel sockets of one person, or of everybody. */
  dropSockets(userId?: string) {
    this.runtime.sockets.drop(userId);
  }

  /** Breaks the signal connections of all calls. */
  dropCalls() {
    this.runtime.rooms.dropSockets();
  }

  /** As a dishonest server would: it asks all who are in a call to be heard and seen. */
  openTracks() {
    this.runtime.rooms.openTracks();
  }

  /** Whoever is being called has let it ring. */
  ringOut() {
    this.runtime.calls.ringOut();
  }

  /** The next clients wait for their rows until the returned function is called. */
  holdSyncStreams() {
    return this.runtime.sync.hold();
  }

  dropSyncStreams() {
    this.runtime.sync.dropAll();
  }

  /** All tokens given out so far: clients must refresh theirs. */
  expireTokens(use: 'api' | 'sync' = 'api') {
    this.runtime.tokens.expireAll(use);
  }

  /** The next REST changes (not reads, not sign-in) whose path begins so are answered with the status and have no effect. */
  refuseChanges(status: number, { times = 1, path = '/api/' } = {}) {
    for (let i = 0; i < times; i++) this.refusals.push({ status, path });
  }

  /** The next REST changes take effect, but their answers never arrive. */
  loseAnswers(times = 1) {
    this.answersToLose = times;
  }

  /** The next pushes on the channel socket take effect, but their replies never arrive. */
  loseReplies(times = 1) {
    this.runtime.sockets.repliesToLose = times;
  }

  refusalOf(path: string): number | undefined {
    const found = this.refusals.find((refusal) => path.startsWith(refusal.path));
    this.refusals = this.refusals.filter((refusal) => refusal !== found);
    return found?.status;
  }

  losesAnswer() {
    return this.answersToLose > 0 && this.answersToLose-- > 0;
  }
}
