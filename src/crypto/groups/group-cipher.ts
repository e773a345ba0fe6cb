import { fetchGroupEpoch } from '@/api/requests/conversations-api';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { asyncPrimitives, primitives } from '@/platform/crypto/crypto';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { E2EError } from '../e2e-error';
import { type Keep, type Open, openTogether } from '../sessions/open-together';
import { concat, wipe } from '../signal/bytes';
import type { GroupEpochStore } from './group-epoch-store';
import {
  deserializeSenderKeyState,
  joinSenderKeys,
  nextMessageKey,
  ratchetChainKey,
  type SenderKeyState,
  serializeSenderKeyState,
  takeMessageKey,
} from './sender-key-chain';
import { findSenderKey, type SenderKeyRecord, type StoredSenderKey, withSenderKey } from './sender-key-record';
import type { SenderKeyAddress, SignalSenderKeyStore } from './sender-key-store';
import { inSenderKeyTurn } from './sender-key-turns';

/** What names a message of a group. It travels in clear text, and is signed along with the ciphertext. */
type GroupMessageHeader = {
  conversationId: string;
  senderUserId: string;
  senderDeviceId: string;
  senderKeyId: number;
  iteration: number;
  groupEpoch: number;
};

/** A text that was encrypted once for the whole group; ciphertext and signature as base64. */
export type GroupCiphertext = Pick<GroupMessageHeader, 'senderKeyId' | 'iteration' | 'groupEpoch'> & {
  ciphertext: string;
  signature: string;
};

/** This device's own key as others get it: it opens the messages from that iteration on. */
export type SenderKeyDistribution = Pick<StoredSenderKey, 'senderKeyId' | 'iteration' | 'chainKey' | 'publicSigningKey'>;

type KeyStore = Pick<
  SignalSenderKeyStore,
  | 'loadSenderKey'
  | 'storeSenderKey'
  | 'updateSenderKey'
  | 'containsSenderKey'
  | 'deleteSenderKeysForUser'
  | 'deleteSenderKeysForConversation'
>;

const IV = 12;
const TAG = 16;

/** Peers check the signature over these very bytes: the order of the members counts. */
const headerBytes = ({ conversationId, senderUserId, senderDeviceId, senderKeyId, iteration, groupEpoch }: GroupMessageHeader) =>
  new TextEncoder().encode(JSON.stringify({ conversationId, senderUserId, senderDeviceId, senderKeyId, iteration, groupEpoch }));

const generateSigningKeyPair = () => {
  const privateKey = primitives.randomBytes(32);
  return { privateKey, publicKey: primitives.ed25519.publicKey(privateKey) };
};
const sign = (message: Uint8Array, privateKey: Uint8Array) => primitives.ed25519.sign(privateKey, message);
const verify = (message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array) =>
  primitives.ed25519.verify(publicKey, message, signature);

/** Stores a key that another device has handed over. Its caller has the turn. */
export async function receiveSenderKey(store: KeyStore, address: SenderKeyAddress, received: StoredSenderKey) {
  const record = await store.loadSenderKey(address);
  const known = findSenderKey(record, received.senderKeyId);
  if (known?.publicSigningKey !== received.publicSigningKey) return store.storeSenderKey(address, withSenderKey(record, received));
  const state = deserializeSenderKeyState(known);
  const joined = joinSenderKeys(state, deserializeSenderKeyState(received));
  // A key from before the identities were kept.
  const isNamed = !state.identity && received.identity !== undefined;
  if (isNamed) joined.identity = received.identity;
  if (isNamed || joined !== state) await store.storeSenderKey(address, withSenderKey(record, serializeSenderKeyState(joined)));
}

/** Gives the text, whose it is, and the record past whose key the message is. */
async function openWith(record: SenderKeyRecord | undefined, address: SenderKeyAddress, message: GroupCiphertext) {
  const { senderKeyId, iteration, groupEpoch } = message;
  if (!record) throw new E2EError(`No sender key for ${address.senderUserId}:${address.senderDeviceId}`, 'GROUP_SENDER_KEY_MISSING');
  const stored = findSenderKey(record, senderKeyId);
  // Keys come in order: once there is one of a later epoch, this one won't come any more.
  if (!stored && groupEpoch < (record.groupEpoch ?? 0)) throw new E2EError('Sender key replaced long ago', 'GROUP_MESSAGE_KEY_EXPIRED');
  if (!stored) throw new E2EError('Sender key ID mismatch', 'GROUP_SENDER_KEY_MISMATCH');
  const state = deserializeSenderKeyState(stored);

  const header = headerBytes({ ...address, senderKeyId, iteration, groupEpoch });
  const blob = fromBase64(message.ciphertext);
  if (!verify(concat(header, blob), fromBase64(message.signature), state.publicSigningKey))
    throw new E2EError('Invalid signature on group message', 'GROUP_INVALID_SIGNATURE');

  const messageKey = takeMessageKey(state, iteration);
  const sealed = concat(blob.subarray(IV + TAG), blob.subarray(IV, IV + TAG));
  const plaintext = await asyncPrimitives.aesGcm.open(messageKey, blob.subarray(0, IV), sealed, header).catch((failure) => {
    throw new E2EError('Failed to authenticate group ciphertext', 'GROUP_DECRYPT_AUTH_FAILED', failure);
  });
  return { plaintext, identity: state.identity ?? '', record: withSenderKey(record, serializeSenderKeyState(state)) };
}

/**
 * The cipher of groups. Each sending device has a key of its own in each conversation, whose chain moves on with every message; the others
 * follow it from where it was handed to them. Nothing is kept in memory between calls.
 */
export class GroupCipherService {
  readonly ratchetChainKey = ratchetChainKey;
  readonly serializeSenderKeyState = serializeSenderKeyState;
  readonly deserializeSenderKeyState = deserializeSenderKeyState;
  readonly generateSigningKeyPair = generateSigningKeyPair;
  readonly sign = sign;
  readonly verify = verify;
  private readonly openers = new Map<string, Open<GroupCiphertext>>();

  constructor(
    private readonly senderKeys: KeyStore,
    private readonly epochs: Pick<GroupEpochStore, 'getEpoch' | 'setEpoch'>,
    private readonly currentUserId: string,
    private readonly currentDeviceId: string,
  ) {}

  getGroupEpoch = (conversationId: string) => this.epochs.getEpoch(conversationId);
  setGroupEpoch = (conversationId: string, groupEpoch: number) => this.epochs.setEpoch(conversationId, groupEpoch);

  /** Asks the server, whose word alone moves the stored epoch: a number that came with a message could be anybody's. */
  async fetchGroupEpoch(conversationId: string): Promise<number> {
    const groupEpoch = await fetchGroupEpoch(conversationId);
    if (groupEpoch > (await this.getGroupEpoch(conversationId))) await this.setGroupEpoch(conversationId, groupEpoch);
    return groupEpoch;
  }

  hasSenderKey = (conversationId: string, senderUserId: string, senderDeviceId: string) =>
    this.senderKeys.containsSenderKey({ conversationId, senderUserId, senderDeviceId });

  private ownAddress = (conversationId: string): SenderKeyAddress => ({
    conversationId,
    senderUserId: this.currentUserId,
    senderDeviceId: this.currentDeviceId,
  });
  private inOwnTurn = <Result>(conversationId: string, task: () => Promise<Result>) =>
    inSenderKeyTurn(this.ownAddress(conversationId), task);

  private async makeSenderKey(conversationId: string, groupEpoch?: number): Promise<SenderKeyState> {
    const { privateKey, publicKey } = generateSigningKeyPair();
    const state: SenderKeyState = {
      senderKeyId: new DataView(primitives.randomBytes(4).buffer).getUint32(0),
      chainKey: primitives.randomBytes(32),
      iteration: 0,
      skippedKeys: new Map(),
      publicSigningKey: publicKey,
      privateSigningKey: privateKey,
      groupEpoch: groupEpoch ?? (await this.getGroupEpoch(conversationId)),
    };
    await this.senderKeys.storeSenderKey(this.ownAddress(conversationId), serializeSenderKeyState(state));
    return state;
  }

  private async ownSenderKey(conversationId: string, groupEpoch?: number): Promise<SenderKeyState> {
    const stored = await this.senderKeys.loadSenderKey(this.ownAddress(conversationId));
    const state = stored && deserializeSenderKeyState(stored);
    const isCurrent = state?.privateSigningKey && (state.groupEpoch ?? 0) >= (groupEpoch ?? 0);
    return isCurrent ? state : this.makeSenderKey(conversationId, groupEpoch);
  }

  /** Takes the place of a former one. Without an epoch it is made for the one that was last heard of. */
  createSenderKey = (conversationId: string, groupEpoch?: number) =>
    this.inOwnTurn(conversationId, () => this.makeSenderKey(conversationId, groupEpoch));
  rotateSenderKey = this.createSenderKey;

  /** A key of an earlier epoch is replaced, since members who have left meanwhile may have it. */
  getOrCreateSenderKey = (conversationId: string, groupEpoch?: number) =>
    this.inOwnTurn(conversationId, () => this.ownSenderKey(conversationId, groupEpoch));

  async createDistributionMessage(conversationId: string, groupEpoch?: number): Promise<SenderKeyDistribution> {
    const { senderKeyId, iteration, chainKey, publicSigningKey } = await this.getOrCreateSenderKey(conversationId, groupEpoch);
    return { senderKeyId, iteration, chainKey: toBase64(chainKey), publicSigningKey: toBase64(publicSigningKey) };
  }

  /** @public */
  processDistributionMessage(
    conversationId: string,
    senderUserId: string,
    senderDeviceId: string,
    { senderKeyId, iteration = 0, chainKey, publicSigningKey, groupEpoch }: Omit<StoredSenderKey, 'iteration'> & { iteration?: number },
  ) {
    const address = { conversationId, senderUserId, senderDeviceId };
    const received = { senderKeyId, chainKey, publicSigningKey, iteration, groupEpoch };
    return inSenderKeyTurn(address, () => receiveSenderKey(this.senderKeys, address, received));
  }

  /** @public */
  async encryptGroupMessage(
    conversationId: string,
    plaintext: Uint8Array,
    groupEpoch: number,
    distributedKeyId?: number,
  ): Promise<GroupCiphertext> {
    const [message] = await this.encryptGroupMessages(conversationId, [plaintext], groupEpoch, distributedKeyId);
    return message as GroupCiphertext;
  }

  /**
   * Several messages in their order, all under the same key. With `distributedKeyId` it fails when the own key is another one by now: what
   * the others can't open yet had better not leave. The chain has moved on in the store before anything is encrypted, so no message key is
   * ever used twice.
   */
  async encryptGroupMessages(
    conversationId: string,
    plaintexts: Uint8Array[],
    groupEpoch: number,
    distributedKeyId?: number,
  ): Promise<GroupCiphertext[]> {
    const { senderKeyId, signingKey, places } = await this.inOwnTurn(conversationId, async () => {
      const state = await this.ownSenderKey(conversationId, groupEpoch);
      const { senderKeyId } = state;
      if (distributedKeyId !== undefined && distributedKeyId !== senderKeyId)
        throw new E2EError('The sender key was replaced meanwhile', 'GROUP_SENDER_KEY_MISMATCH');
      const places = plaintexts.map((plaintext) => ({ plaintext, iteration: state.iteration, messageKey: nextMessageKey(state) }));
      await this.senderKeys.storeSenderKey(this.ownAddress(conversationId), serializeSenderKeyState(state));
      return { senderKeyId, signingKey: state.privateSigningKey as Bytes, places };
    });
    return Promise.all(
      places.map(async ({ plaintext, iteration, messageKey }) => {
        const header = headerBytes({ ...this.ownAddress(conversationId), senderKeyId, iteration, groupEpoch });
        const iv = primitives.randomBytes(IV);
        const sealed = await asyncPrimitives.aesGcm.seal(messageKey, iv, plaintext, header);
        wipe(messageKey);
        // blob = iv ‖ tag ‖ ciphertext, signature = Sign(header ‖ blob)
        const blob = concat(iv, sealed.subarray(-TAG), sealed.subarray(0, -TAG));
        const signature = sign(concat(header, blob), signingKey);
        return { senderKeyId, iteration, groupEpoch, ciphertext: toBase64(blob), signature: toBase64(signature) };
      }),
    );
  }

  /** Opens a message with the key that it names, and others of the same sender that wait along with it. When it fails, nothing has changed. */
  async decryptGroupMessage(
    conversationId: string,
    senderUserId: string,
    senderDeviceId: string,
    message: GroupCiphertext,
    keep?: Keep,
  ): Promise<Bytes> {
    return (await this.openerOf({ conversationId, senderUserId, senderDeviceId })(message, keep)).plaintext;
  }

  private openerOf(address: SenderKeyAddress): Open<GroupCiphertext> {
    const name = JSON.stringify([address.conversationId, address.senderUserId, address.senderDeviceId]);
    const known = this.openers.get(name);
    if (known) return known;
    const opener = openTogether<GroupCiphertext>((task) =>
      inSenderKeyTurn(address, () =>
        this.senderKeys.updateSenderKey(address, async (record, tx) => {
          let current = record;
          const open = async (message: GroupCiphertext) => {
            const { record, ...opened } = await openWith(current, address, message);
            current = record;
            return opened;
          };
          await task(open, tx);
          return current === record ? undefined : current;
        }),
      ),
    );
    this.openers.set(name, opener);
    return opener;
  }

  /** @public */
  clearSenderKeysForUser = (conversationId: string, userId: string) => this.senderKeys.deleteSenderKeysForUser(conversationId, userId);

  /** @public */
  async clearConversationSenderKeys(conversationId: string) {
    await this.senderKeys.deleteSenderKeysForConversation(conversationId);
    await this.setGroupEpoch(conversationId, 0);
  }
}
