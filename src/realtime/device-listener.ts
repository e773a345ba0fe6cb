import { ConversationEvents } from './conversation-events';
import { DeviceSync } from './device-sync';
import { GroupEvents } from './group-events';
import { Incoming } from './incoming';
import type { OwnDevice } from './own-device';
import { followReceipts } from './receipts';
import { RecoveryEvents } from './recovery-events';
import { followTabs } from './tab-news';
import type { Topic } from './topic-registry';

/** All that the signed-in device does with what it hears. */
export class DeviceListener {
  readonly incoming: Incoming;
  readonly conversations: ConversationEvents;
  readonly others: DeviceSync;
  private readonly recovery: RecoveryEvents;
  private readonly groups: GroupEvents;

  constructor(readonly device: OwnDevice) {
    this.incoming = new Incoming(device);
    this.conversations = new ConversationEvents(device, this.incoming);
    this.others = new DeviceSync(device, this.incoming, this.conversations);
    this.recovery = new RecoveryEvents(device);
    this.groups = new GroupEvents(device, this.incoming, this.conversations);
  }

  /** Sends what others' devices have asked for, now that the person has agreed to the identity that somebody has. */
  releaseFor = (userId: string) => this.recovery.release(userId);

  /** Keeps the screen in step with the person's other tabs, until the returned function is called. */
  followTabs = () => followTabs(this.device, this.conversations);

  /** on the topic of the person's presence */
  followPerson(topic: Topic): () => void {
    this.recovery.follow(topic);
    this.groups.follow(topic);
    return followReceipts(topic, this.device);
  }

  /** on the device's own topic */
  followDevice(topic: Topic) {
    this.others.follow(topic);
  }
}
