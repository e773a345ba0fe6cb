/*
 * Describes the privacy topics as data: where each leads, the texts of its row and title, and its
 * sections of options or switches. The helpers at the top hold what several topics share. The list
 * at the end gathers the topics in display order and leaves out the timer for deleting messages,
 * which is exported by itself.
 */
import type { RouteParams } from '@/navigation/route-params';
import { ROUTES } from '@/navigation/routes';

/**
 * Needs a heading or a toggle, since the screen takes the first of these that is set as the
 * section's React key. That key must be unique within a topic.
 */
export type ChoiceSection = {
  heading?: string;
  /** of which one is chosen; at first it is the first one */
  options?: string[];
  /**
   * The switch's label. If it is set, the section shows a switch in place of the options.
   */
  toggle?: string;
  footnote?: string;
};
/**
 * The constants below use "satisfies" with this type: they are checked against it and still keep
 * their own inferred types.
 */
export type ChoiceScreen = {
  /**
   * Limited to the names of known routes, so a misspelt one fails to compile.
   */
  route: keyof RouteParams;
  /** the row that leads here */
  row: string;
  /**
   * May differ from the row's text: the row "Last seen & Online" opens a screen titled "Last
   * Seen".
   */
  title: string;
  sections: ChoiceSection[];
};

/**
 * The order matters twice: the first entry is chosen at the start, and PHONE_NUMBER takes a slice
 * by position.
 */
const AUDIENCES = ['Everyone', 'My Contacts', 'Nobody'];

/**
 * One object used by two topics, so a change of wording here shows on both screens.
 */
const READ_TIME: ChoiceSection = {
  toggle: 'Message Read time',
  footnote:
    "Disabling message read time means you won't be able to view when others have read your messages. Just a heads up, message read times are automatically sent in group chats.",
};

/**
 * For the common question of who may see or do something. Without a footnote the field is
 * undefined, which the type allows.
 */
const audience = (heading: string, footnote?: string): ChoiceSection => ({ heading, options: AUDIENCES, footnote });

export const DELETE_MESSAGE_TIMER = {
  route: ROUTES.DELETE_MESSAGE_TIMER_SCREEN,
  row: 'Auto-Delete Messages',
  title: 'Auto-Delete Messages',
  sections: [
    {
      heading: 'Self Destruct Timer',
      options: ['Off', 'After 1 day', 'After 1 week', 'After 1 month', 'Set custom timer'],
      footnote:
        "When activated, any new messages in chats you initiate will automatically disappear for everyone after a while. Don't worry, this won't change your current chats.",
    },
  ],
} satisfies ChoiceScreen;

/**
 * slice(0, 2) leaves "Everyone" and "My Contacts", so being found by number has no "Nobody".
 * Putting a new audience before these would change what is offered here.
 */
export const PHONE_NUMBER = {
  route: ROUTES.PHONE_SETTINGS_SCREEN,
  row: 'Phone Number',
  title: 'Phone Number',
  sections: [
    audience('Who can see my phone number', 'Users who have your number saved in their contacts will also see it on Mivra.'),
    { heading: 'Who can find me by my number', options: AUDIENCES.slice(0, 2) },
    READ_TIME,
  ],
} satisfies ChoiceScreen;

export const LAST_SEEN = {
  route: ROUTES.LAST_SEEN_SCREEN,
  row: 'Last seen & Online',
  title: 'Last Seen',
  sections: [audience('Who has access to my last seen status?'), READ_TIME],
} satisfies ChoiceScreen;

export const PROFILE_PICTURE = {
  route: ROUTES.PROFILE_PICTURE_SETTINGS_SCREEN,
  row: 'Your Profile Picture',
  title: 'Profile Photos',
  sections: [audience('Who can see my profile photo')],
} satisfies ChoiceScreen;

export const BIO = {
  route: ROUTES.BIO_SETTINGS_SCREEN,
  row: 'Bio',
  title: 'Bio',
  sections: [audience('Who can see my bio', 'Control who views your profile bio with detailed precision.')],
} satisfies ChoiceScreen;

export const BIRTHDAY = {
  route: ROUTES.BIRTHDAY_SETTINGS_SCREEN,
  row: 'Birthday',
  title: 'Birthday',
  sections: [audience('Who can see my birthday', 'Control who views your profile birthday with detailed precision.')],
} satisfies ChoiceScreen;

/**
 * Mixes both kinds of section: the first offers audiences, the second is a single switch whose
 * label also serves as its key.
 */
export const CALLS = {
  route: ROUTES.CALL_SETTINGS_SCREEN,
  row: 'Calls',
  title: 'Call',
  sections: [
    audience('Who can call me', 'Control who can call you with detailed precision.'),
    {
      toggle: 'iOS Call Integration',
      footnote:
        'With iOS Call integration, you can see your calls right on the lock screen and in your call history. Plus, if you have iCloud sync turned on, your call history is shared with Apple.',
    },
  ],
} satisfies ChoiceScreen;

export const VOICE_MESSAGES = {
  route: ROUTES.VOICE_MESSAGES_SCREEN,
  row: 'Voice Messages',
  title: 'Voice Messages',
  sections: [audience('Who can send me voice messages')],
} satisfies ChoiceScreen;

export const MESSAGES = {
  route: ROUTES.MESSAGES_SCREEN,
  row: 'Messages',
  title: 'Messages',
  sections: [audience('Who can send me messages')],
} satisfies ChoiceScreen;

export const INVITES = {
  route: ROUTES.INVITES_SCREEN,
  row: 'Invites',
  title: 'Invites',
  sections: [audience('Who can add me', 'Control who can add you to groups and channels with precision.')],
} satisfies ChoiceScreen;

/** In the order of their rows. */
export const PRIVACY_CHOICES = [PHONE_NUMBER, LAST_SEEN, PROFILE_PICTURE, BIO, BIRTHDAY, CALLS, VOICE_MESSAGES, MESSAGES, INVITES];
