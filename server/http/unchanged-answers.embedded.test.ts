import { Router } from 'express';
import { expect, test } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { asyncRoute } from './route.ts';
import { UnchangedAnswers } from './unchanged-answers.ts';

const database = await testDatabase();

test('a list that its page still has is read again only after a write, also one that came during its reading', async () => {
  const unchanged = new UnchangedAnswers(database);
  let readings = 0;
  let meanwhile: () => Promise<unknown> = async () => null;
  const readAccounts = async () => {
    readings++;
    const { rows } = await database.query('SELECT id FROM channel_accounts ORDER BY id');
    await meanwhile();
    return rows;
  };
  const list = asyncRoute((request, response) => unchanged.answer(request, response, readAccounts));
  const { url } = await serveRoutes(Router().get('/list', list));
  let tag = '';
  const ask = async () => {
    const response = await fetch(`${url}/list`, { headers: { 'if-none-match': tag } });
    tag = response.headers.get('etag') ?? '';
    return [response.status, readings];
  };
  expect(await ask()).toEqual([200, 1]);
  expect(await ask()).toEqual([304, 1]);
  await buildAccount(database);
  expect(await ask()).toEqual([200, 2]);

  await buildAccount(database);
  meanwhile = () => buildAccount(database);
  expect(await ask()).toEqual([200, 3]);
  meanwhile = async () => null;
  expect(await ask()).toEqual([200, 4]);
  tag = '';
  expect(await ask()).toEqual([200, 5]);
});
