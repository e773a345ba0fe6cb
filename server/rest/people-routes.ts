import type { User } from '../accounts/people';
import type { Membership } from '../conversations/membership';
import type { Store } from '../store/store';
import { type Route, route } from './http';
import { textList, wholeNumber } from './input';
import { notFound } from './refusal';

/** What everybody may know about a person. Their e-mail address isn't part of it. */
const card = (user: User) => ({
  id: user.id,
  alias: user.alias,
  first_name: user.first_name,
  last_name: user.last_name,
  email: '',
  user_avatar: user.profile_picture,
  profile_picture: user.profile_picture,
  access_role: user.access_role,
});

/** Whoever knows an address sees whose it is. */
const isAddressOf = ({ email }: User, query: unknown) => email?.toLowerCase() === searchText(query).toLowerCase();

/** A text to look for anywhere, with the signs that LIKE would take as wildcards made plain. */
const containing = (text: string) => `%${text.replace(/[\\%_]/g, '\\$&')}%`;

const LONGEST_SEARCH = 100;

const searchText = (given: unknown) => (typeof given === 'string' ? given.trim().slice(0, LONGEST_SEARCH) : '');

export function peopleRoutes(store: Store, membership: Membership): Route[] {
  /** By any part of a name, or by the whole e-mail address. */
  function search(given: unknown, excluded: string[], from: number, size: number) {
    const text = searchText(given);
    return text
      ? store.all<User>(
          `SELECT * FROM users WHERE (folded(alias) LIKE folded(?1) ESCAPE '\\' OR folded(full_name(first_name, last_name)) LIKE folded(?1) ESCAPE '\\'
             OR email = ?2)
           AND id NOT IN (SELECT value FROM json_each(?3)) ORDER BY alias LIMIT ?4 OFFSET ?5`,
          containing(text.replace(/^@/, '')),
          text,
          JSON.stringify(excluded),
          size,
          from,
        )
      : [];
  }

  return [
    route('POST', '/api/users/search', ({ body }) => {
      const found = search(body.query, textList(body.excludeUserIds), wholeNumber(body.from, 0), wholeNumber(body.size, 20, 100));
      return {
        users: found.map((user) => ({
          _id: user.id,
          _source: {
            alias: user.alias,
            firstName: user.first_name,
            lastName: user.last_name,
            email: isAddressOf(user, body.query) ? user.email : '',
            profilePicture: user.profile_picture,
          },
        })),
      };
    }),
    route('GET', '/api/users', ({ query }) => {
      const limit = wholeNumber(query.get('limit'), 20, 200);
      const offset = wholeNumber(query.get('offset'), 0);
      const found = store.all<User>('SELECT * FROM users ORDER BY alias LIMIT ? OFFSET ?', limit + 1, offset);
      return { data: found.slice(0, limit).map(card), pagination: { limit, offset, has_more: found.length > limit } };
    }),
    // Some clients read the record itself, with either kind of names, and some what lies under "data".
    route('GET', '/api/users/:idOrAlias', ({ params }) => {
      const user = store.get<User>('SELECT * FROM users WHERE ? IN (id, alias)', params.idOrAlias as string);
      if (!user) throw notFound('Person');
      const record = card(user);
      return {
        ...record,
        firstName: record.first_name,
        lastName: record.last_name,
        userAvatar: record.user_avatar,
        accessRole: record.access_role,
        data: record,
      };
    }),
    route('GET', '/api/search', ({ query, caller }) => {
      const types = query.getAll('types[]');
      const text = searchText(query.get('q'));
      const wants = (type: string) => !types.length || types.includes(type);
      return {
        users: wants('user') ? search(text, [caller.userId], 0, 20).map(card) : [],
        conversations:
          wants('conversation') && text
            ? store.all(
                `SELECT id, type, name, avatar FROM conversations WHERE folded(name) LIKE folded(?) ESCAPE '\\' AND id IN (
                   SELECT conversation_id FROM conversation_participants WHERE user_id = ? AND status = 'active') LIMIT 20`,
                containing(text),
                caller.userId,
              )
            : [],
      };
    }),
    route('GET', '/api/search/mentions', ({ query, caller }) => {
      const conversationId = query.get('conversation_id') ?? '';
      const members = membership.isIn(conversationId, caller.userId) ? membership.memberIds(conversationId) : [];
      const found = search(query.get('q'), [], 0, 1000).filter((user) => members.includes(user.id));
      return { data: found.slice(0, wholeNumber(query.get('limit'), 10, 100)).map(card) };
    }),
  ];
}
