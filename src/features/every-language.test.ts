/*
 * Runs one table of texts in many scripts through search, link finding, markdown, mentions,
 * initials and system notices. A row of the table names a function of the object below by its key,
 * and the single test at the end calls that function and compares the result with the row's last
 * value. The search cases write to one database that is opened before the first case and closed
 * after the last, so what one case stores is still there for the next.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { parseText } from '@/chat/mentions';
import { getInitials } from '@/chat/people-names';
import { MessageRepository } from '@/data/messages/message-repository';
import { ContactRepository } from '@/data/people/contact-repository';
import { extractLinksFromText } from '@/messaging/links/find-links';
import { parseMarkdown } from '@/ui/components/texts/markdown';
import { openDatabase } from '../../test/open-database';
import { keywordAt, mentionByName } from './composer/mentions/mention-text';
import { formatSystemNotification } from './conversation/timeline/system-notices';

/**
 * These three are filled in beforeAll and may be read only inside a test or a helper that a test
 * calls, not while the table is being built.
 */
let device: Awaited<ReturnType<typeof openDatabase>>;
let messages: MessageRepository;
let contacts: ContactRepository;
// Both repositories work on the same open database. Each search setup is awaited here, so it has
// finished before a case stores or looks for anything.
beforeAll(async () => {
  device = await openDatabase();
  messages = new MessageRepository(device.db, device.powerSync);
  await messages.setupSearch();
  contacts = new ContactRepository(device.db, device.powerSync);
  await contacts.setupSearch();
});
// The arrow returns the result of close, so Vitest waits for it if it is a promise.
afterAll(() => device.close());

const people = ['J', 'Jürgen', 'José', '小明', 'สมชาย'].map((userAlias) => ({ userId: `id of ${userAlias}`, userAlias }));

/** What comes of a written text, and of what is typed beside it. */
const does = {
  // Stores the written text as a message, then searches for the typed one. The count of hits is
  // reduced to 'found' or 'not found', so a case says nothing about how many there were.
  async 'is found by'(written: string, typed: string) {
    // Joining both texts gives each pair a conversation of its own. '王小明明天去北京开会。' is stored twice,
    // once for '北京' and once for '明', and each search is passed the id of its own copy.
    const conversationId = `${written} ${typed}`;
    await messages.upsertMessage({ id: conversationId, conversationId, senderId: 'ada', content: written });
    return (await messages.searchMessages(typed, conversationId)).length ? 'found' : 'not found';
  },
  'shows the site': (written: string) => extractLinksFromText(written).map(({ url }) => url),
  'leads to': (written: string) => parseMarkdown(written).runs.flatMap(({ link }) => link ?? []),
  'asks for people called': (written: string) => keywordAt(written, written.length),
  'is asked for by': async (written: string, typed: string) => {
    // Splits a name after its first character: 王小明 becomes the last name 王 and the first name 小明.
    // The u flag makes the dot take a whole code point instead of half a surrogate pair. A name of
    // one character doesn't match, and both parts are then empty.
    const [, lastName = '', firstName = ''] = /^(.)(.+)$/u.exec(written) ?? [];
    // The alias 'x' occurs in none of the typed texts, so a hit can't come from it. For 김민수 the
    // typed 김민 covers the last name and only the start of the first name, so the search has to
    // look across both fields.
    await contacts.createContact({ ownerUserId: 'ada', contactUserId: `id of ${written}`, alias: 'x', firstName, lastName });
    return (await contacts.searchContactsFTS('ada', typed, 5)).length ? 'found' : 'not found';
  },
  'was removed by': (written: string, by: string) =>
    formatSystemNotification({ notificationType: 'USER_LEFT', senderID: 'a', senderName: written, byID: 'b', byName: by }),
  'is shortened to': (written: string) => getInitials(written),
  // Goes through two steps: mentionByName works on the plain text with the list of people, and
  // parseText splits the outcome into parts. Parts of another type become empty lists, which
  // flatMap drops, so only the names remain.
  mentions: (written: string) => parseText(mentionByName(written, people)).flatMap((part) => (part.type === 'mention' ? part.name : [])),
};

/**
 * The typed text is an empty string where the chosen function takes the written text alone. The
 * expected value is a list for links and mentions and a string for the others.
 */
type Case = [language: string, written: string, what: keyof typeof does, typed: string, shown: string | string[]];
/**
 * Many cases come in pairs that pull against each other. 京都在北方 holds both characters of 北京, but
 * not side by side, and must not be found, while 北京 inside a longer sentence must be. A change
 * that loosens the matching can therefore break the 'not found' rows.
 */
const CASES: Case[] = [
  ['Chinese', '王小明明天去北京开会。', 'is found by', '北京', 'found'],
  ['Chinese', '王小明明天去北京开会。', 'is found by', '明', 'found'],
  ['Chinese', '京都在北方', 'is found by', '北京', 'not found'],
  ['Chinese', '我的iPhone手机', 'is found by', 'iphone 手机', 'found'],
  ['Japanese', '明日は東京です', 'is found by', '東京', 'found'],
  ['Japanese', 'ラーメンを食べた', 'is found by', 'らーめん', 'found'],
  ['Japanese', 'ﾗｰﾒﾝでいい', 'is found by', 'ラーメン', 'found'],
  ['Japanese', 'ＡＢＣ１２３です', 'is found by', 'abc12', 'found'],
  ['Thai', 'กรุงเทพมหานคร', 'is found by', 'มหานคร', 'found'],
  ['Thai', 'ที่นี่', 'is found by', 'ทานา', 'not found'],
  ['Vietnamese', 'Tiếng Việt', 'is found by', 'tieng viet', 'found'],
  ['German', 'Sonnige Straße 5', 'is found by', 'Strasse', 'found'],
  ['German', 'in der strasse', 'is found by', 'Straße', 'found'],
  ['Polish', 'Łukasz kommt', 'is found by', 'lukasz', 'found'],
  ['Russian', 'новогодняя ёлка', 'is found by', 'елка', 'found'],
  ['Arabic', 'جاء أحمد اليوم', 'is found by', 'احمد', 'found'],
  ['Arabic', 'قرأت الكتاب', 'is found by', 'كتاب', 'found'],
  ['Arabic', 'مُحَمَّد هنا', 'is found by', 'محمد', 'found'],
  ['Hebrew', 'קראתי את הספר', 'is found by', 'ספר', 'found'],
  ['Hebrew', 'אני לא בא', 'is found by', 'אב', 'not found'],
  ['Greek', 'Καλημέρα Αθήνα', 'is found by', 'καλημερα', 'found'],
  ['Greek', 'ο δρόμος', 'is found by', 'ΔΡΟΜΟΣ', 'found'],
  ['Korean', '내일 서울역에서 만나요', 'is found by', '역', 'found'],
  ['Persian', 'کتاب من یک', 'is found by', 'كتاب', 'found'],
  ['French', 'mon cœur', 'is found by', 'coeur', 'found'],
  ['Hindi', 'कल मिलेंगे', 'is found by', 'मिल', 'found'],
  ['Hindi', 'मेरा किला', 'is found by', 'कल', 'not found'],
  ['Bengali', 'আমি বাড়ি যাব', 'is found by', 'বড়', 'not found'],
  ['emojis', 'sehr gut 👍🏽', 'is found by', '👍', 'found'],
  ['emojis', 'wir 👨‍👩‍👧 kommen', 'is found by', '👨‍👩‍👧', 'found'],
  ['emojis', 'sehr gut 👍', 'is found by', '👎', 'not found'],
  ['emojis', 'sehr gut 👍', 'is found by', '1f44d', 'not found'],

  ['German', 'schau auf müller.de nach', 'shows the site', '', ['https://müller.de']],
  ['French', 'voir café.com/menu', 'shows the site', '', ['https://café.com/menu']],
  ['French', 'la fin.Être ou ne pas', 'shows the site', '', []],
  ['Russian', 'наsite.com', 'shows the site', '', []],
  ['Chinese', '我在google.com看到。', 'shows the site', '', ['https://google.com']],
  ['Chinese', '看https://a.example/abc。谢谢', 'shows the site', '', ['https://a.example/abc']],
  [
    'English',
    'see a.example/b, www.c.example and https://d.example/e',
    'shows the site',
    '',
    ['https://a.example/b,', 'https://www.c.example', 'https://d.example/e'],
  ],

  ['Japanese', 'yahoo.co.jpを見て', 'shows the site', '', ['https://yahoo.co.jp']],
  ['Chinese', '看https://a.example吧', 'shows the site', '', ['https://a.example']],

  ['Chinese', '看 https://a.example/abc。谢谢', 'leads to', '', ['https://a.example/abc']],
  ['Chinese', '看https://a.example吧', 'leads to', '', ['https://a.example']],
  ['Chinese', 'https://a.example/b和https://c.example/维基/中文', 'leads to', '', ['https://a.example/b', 'https://c.example/维基/中文']],
  ['Korean', 'https://a.example에서', 'leads to', '', ['https://a.example']],
  ['German', 'sieh „https://a.example/b“ an', 'leads to', '', ['https://a.example/b']],
  ['French', 'voir «https://a.example/b»', 'leads to', '', ['https://a.example/b']],
  ['English', 'see ‘https://a.example/b’', 'leads to', '', ['https://a.example/b']],
  ['Urdu', 'https://a.example/b۔ شکریہ', 'leads to', '', ['https://a.example/b']],
  ['Japanese', 'https://a.example/abc、そして', 'leads to', '', ['https://a.example/abc']],
  ['Arabic', 'https://a.example/abc، شكرا', 'leads to', '', ['https://a.example/abc']],
  ['Russian', 'https://ru.example/wiki/Ёлка', 'leads to', '', ['https://ru.example/wiki/Ёлка']],

  ['Chinese', '你好@王', 'asks for people called', '', '王'],
  ['Thai', 'ขอบคุณ@สม', 'asks for people called', '', 'สม'],
  ['Japanese', 'ねえ＠田中', 'asks for people called', '', '田中'],
  ['Korean', '안녕@민수', 'asks for people called', '', '민수'],
  ['German', 'Hallo @Jü', 'asks for people called', '', 'Jü'],
  ['English', 'anna@example', 'asks for people called', '', ''],
  ['French', 'josé@example', 'asks for people called', '', ''],

  ['Chinese', '王小明', 'is asked for by', '王小明', 'found'],
  ['Chinese', '王小明', 'is asked for by', '小明', 'found'],
  ['Korean', '김민수', 'is asked for by', '김민', 'found'],

  // It runs from left to right, whatever the names do.
  ['Arabic and Hebrew', 'أحمد', 'was removed by', 'דנה', '\u200e\u2068أحمد\u2069 left the conversation, removed by \u2068דנה\u2069'],

  ['Hindi', 'क्षमा शर्मा', 'is shortened to', '', 'क्षश'],
  ['Hindi', 'प्रिया', 'is shortened to', '', 'प्रि'],
  ['Sinhala', 'ප්‍රසන්න', 'is shortened to', '', 'ප්‍ර'],
  ['Khmer', 'ស្រីមុំ', 'is shortened to', '', 'ស្រី'],

  ['German', 'frag @Jürgen', 'mentions', '', ['Jürgen']],
  ['German', 'frag @Jörg', 'mentions', '', []],
  ['Spanish', '@José, ven', 'mentions', '', ['José']],
  ['Chinese', '问 ＠小明 吧', 'mentions', '', ['小明']],
  ['Thai', 'ถาม @สมชาย', 'mentions', '', ['สมชาย']],
];

// The four placeholders take the language, the written text, the function's key and the typed
// text, so a failing case can be told by its title.
it.each(CASES)('%s: "%s" %s "%s"', async (_, written, what, typed, shown) => {
  // Some of the functions are async and others return at once; await takes both. The typed text is
  // passed to each of them, and those with one parameter ignore it.
  expect(await does[what](written, typed)).toEqual(shown);
});
