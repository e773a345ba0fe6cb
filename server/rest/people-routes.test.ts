import { expect, it } from 'vitest';
import { createAccount } from '../accounts/people';
import { Membership } from '../conversations/membership';
import { Store } from '../store/store';
import type { Route } from './http';
import { peopleRoutes } from './people-routes';

it('people are found however their names are written', () => {
  const store = new Store(':memory:');
  const add = (alias: string, firstName: string, lastName: string) =>
    createAccount(store, { email: null, passwordHash: null, alias, firstName, lastName });
  for (const [alias = '', firstName = '', lastName = ''] of [
    ['Ольга', 'Ольга', 'Пчёлкина'],
    ['Jürgen', 'Jürgen', 'Groß'],
    ['xm', '小明', '王'],
    ['Łukasz', 'Łukasz', '100%'],
  ])
    add(alias, firstName, lastName);
  const people = peopleRoutes(store, new Membership(store)).find(({ path }) => path === '/api/users/search') as Route;
  const found = (query: string) => {
    const { users } = people.answer({ body: { query } } as never) as { users: { _source: { alias: string } }[] };
    return users.map(({ _source }) => _source.alias);
  };
  expect(['ольга', 'пчелкина', 'jurgen gross', '王小明', '@lukasz', '0%', '%', 'xyz'].map(found)).toEqual([
    ['Ольга'],
    ['Ольга'],
    ['Jürgen'],
    ['xm'],
    ['Łukasz'],
    ['Łukasz'],
    ['Łukasz'],
    [],
  ]);
  store.close();
});
