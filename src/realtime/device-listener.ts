import type { OwnDevice } from '@/device/own-device';
import type { Topic } from '@/line/topic-registry';
import { log } from '@/platform/basics/log';
import { ConversationEvents } from './conversations/conversation-events';
import { GroupEvents } from './conversations/group-events';
import { followReceipts } from './conversations/receipts';
import { Incoming } from './incoming/incoming';
import { RecoveryEvents } from './incoming/recovery-events';
import { DeviceSync } from './own-devices/device-sync';
import { followTabs } from './own-devices/tab-news';

/** All that the signed-in device does with what it hears. */
export class DeviceListener {
  readonly incoming: Incoming;
  readonly conversations: ConversationEvents;
  readonly deviceSync: DeviceSync;
  private readonly recovery: RecoveryEvents;
  private readonly groups: GroupEvents;

  constructor(readonly device: OwnDevice) {
    this.incoming = new Incoming(device);
    this.conversations = new ConversationEvents(device, this.incoming);
    this.deviceSync = new DeviceSync(device, this.incoming);
    this.deviceSync.receiver.state.subscribe(({ isComplete }) => isComplete && this.incoming.historyCame());
    this.recovery = new RecoveryEvents(device);
    this.groups = new GroupEvents(device, this.incoming);
  }

  /** Sends what others' devices have asked for, now that the person has agreed to the identity that somebody has, and asks for what came from it. */
  releaseFor(userId: string) {
    this.recovery.release(userId);
    void this.incoming.missing.askAnew().catch((failure) => log.warn('[E2E] What is missing is asked for later:', failure));
  }

  /** Keeps the screen in step with the person's other tabs, until the returned function is called. */
  followTabs = () => followTabs(this.device);

  /** on the topic of the person's presence */
  followPerson(topic: Topic): () => void {
    const ends = [this.recovery.follow(topic), followReceipts(topic, this.device)];
    this.groups.follow(topic);
    return () => {
      for (const end of ends) end();
    };
  }

  /** on the device's own topic */
  followDevice(topic: Topic) {
    this.deviceSync.follow(topic);
  }
}
