/*
 * Takes the alias that an add link left in the store and leads to a chat with that person. The
 * effect waits for a signed-in user with an alias, takes the pending one and starts `connect`.
 * That looks the person up, turns away the reader's own code and blocked people, and asks for
 * consent. Only then does it open a waiting request or create the direct conversation.
 */
import { useEffect } from 'react';
import { findUserByAlias, isSameAlias } from '@/api/requests/user-search';
import { isRequest } from '@/chat/may-write';
import { useUser } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { openConversation } from '@/navigation/open-conversation';
import { useQrConnectStore } from '@/navigation/qr-connect-store';
import { useCreateDirect } from '@/navigation/use-create-direct';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { useOverlay } from '@/ui/components/overlay/overlay';

/** Any page can lead here. Whom it names would hear that this person is there, from a chat that begins or from what is read in one. */
const asksFor = (alias: string) =>
  new Promise<boolean>((done) =>
    alerts.show(
      `Chat with @${alias}?`,
      'A link or a code has led you here. If you didn’t mean to chat, nobody learns that you were asked.',
      [
        { text: 'Not Now', style: 'cancel', onPress: () => done(false) },
        { text: 'Chat', onPress: () => done(true) },
      ],
    ),
  );

/** Opens the conversation with whoever an add link names, once its reader agrees. The link waits until they are signed in. */
export function useQrConnect() {
  const pendingAlias = useQrConnectStore((state) => state.pendingAlias);
  const takePendingAlias = useQrConnectStore((state) => state.takePendingAlias);
  const user = useUser();
  const { contactsRepo, conversationsRepo } = useDatabase();
  const { showOverlay } = useOverlay();
  // `mutateAsync` rejects when creating fails, which brings the failure to the catch in `connect`;
  // `mutate` would not.
  const { mutateAsync: createDirect } = useCreateDirect({ source: 'qr' });

  async function connect(alias: string, own: { id: string; alias: string }) {
    // Checked before anything else, so one's own code costs no request to the server.
    if (isSameAlias(alias, own.alias)) {
      const message = "That's your own QR code. Scan it from another device to start a chat.";
      return void showOverlay({ type: 'toast', variant: 'info', position: 'bottom', message });
    }
    try {
      const person = await findUserByAlias(alias);
      if (!person) return alerts.show('No one found', `There's no Mivra account called @${alias}.`);
      // Comes before the question, so nobody is asked about a chat with a person they have
      // blocked.
      if ((await contactsRepo.getContactByUserId(own.id, person._id))?.isBlocked)
        return alerts.show(`You have blocked @${alias}`, 'Unblock them first if you want to chat with them.');
      // Asks with the alias from the account found, and falls back on the one in the link. A
      // refusal ends here, before any conversation is opened or created.
      if (!(await asksFor(person._source.alias ?? alias))) return;
      // Nor does it let anybody in who waits for an answer.
      const known = await conversationsRepo.getConversationsForUser(person._id);
      // Goes through the other person's conversations and tests each with the reader's own
      // participant entry, so it finds a request from the reader's side.
      const request = known.find((chat) =>
        isRequest(
          chat,
          chat.participants.find(({ userId }) => userId === own.id),
        ),
      );
      // Returning here keeps `createDirect` from running while a request is open.
      if (request) return openConversation(request.id, 'qr');
      await createDirect({ type: 'direct', participants: [person._id] });
    } catch (failure) {
      log.error('[useQrConnect] Could not open chat for scanned code:', failure);
      alerts.show(
        "Couldn't open the chat",
        `Something went wrong starting a chat with @${alias}. Check your connection and scan the code again.`,
      );
    }
  }

  useEffect(() => {
    // Either value may come first: both are dependencies, so a link opened before signing in is
    // handled once the user's alias is there.
    if (!pendingAlias || !user?.alias) return;
    // Takes the alias from the store now instead of using the rendered one; if nothing comes back,
    // nothing happens.
    const alias = takePendingAlias();
    if (alias) void connect(alias, user);
  }, [pendingAlias, user?.alias]);
}
