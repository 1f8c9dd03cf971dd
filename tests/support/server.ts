/*
 * Starts a server on a free port and connects API clients to it over real HTTP. `as` makes a set
 * of clients for a token, and `signedIn` gets a token for a named person and passes it to `as`.
 * Client calls go through the transport to `send`, which adds the token and throws `Refused` for
 * an error status. `openServer` must be called while a test runs, because it registers its
 * clean-up with that test.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { assetsTable } from '../../common/api/assets';
import { authTable } from '../../common/api/auth';
import { browserAgentTable } from '../../common/api/browser';
import { collaborationTable } from '../../common/api/collaboration';
import type { ApiTable } from '../../common/api/contract';
import { enterpriseTable } from '../../common/api/enterprise';
import { bookkeepingTable, financeTable } from '../../common/api/finance';
import { onboardingTable } from '../../common/api/onboarding';
import { type ServerOptions, startServer } from '../../standins/server';
import { company } from '../../standins/server/company';
import { createClient, type Transport } from '../../ui/src/api/client';
import { prepared } from '../../ui/src/testing/prepared';
import { removeFolder } from './removeFolder';

/** An error response of the server: `{ status, error, code, … }`. */
export class Refused extends Error {
  constructor(readonly answer: Record<string, unknown>) {
    super(String(answer.error));
  }
}

/** Starts a development server for one test, with the product's API clients for it. */
export async function openServer(options: Partial<ServerOptions> = {}) {
  // A folder that the caller passes in outlives the server, so a second server can be started on
  // the same data; a temporary one is removed after the test.
  const data = options.data ?? mkdtempSync(join(tmpdir(), 'server-'));
  const server = await startServer({ port: 0, ...options, data });
  // The server is closed first, so that it doesn't write into the folder while that is being
  // removed.
  onTestFinished(async () => {
    await server.close();
    if (!options.data) await removeFolder(data);
  });

  function as(token = '') {
    const send = async (path: string, init: RequestInit) => {
      // An empty token spreads to nothing, so `as()` gives the clients of somebody who isn't
      // signed in.
      const headers = { ...(token && { authorization: `Bearer ${token}` }), ...(init.headers as Record<string, string>) };
      const response = await fetch(server.origin + path, { ...init, headers });
      // Fields of the body come after `status` and would replace it if they had the same name.
      if (!response.ok) throw new Refused({ status: response.status, ...((await response.json()) as object) });
      return response;
    };
    const transport: Transport = {
      // Without a body, `JSON.stringify` returns undefined and the request is sent without one, as
      // GET requires.
      json: async (path, { body, headers, method }) =>
        (await send(path, { method, headers: { 'content-type': 'application/json', ...headers }, body: JSON.stringify(body) })).json(),
      // No content type is set here: for form data, `fetch` adds it together with the boundary
      // between the parts.
      form: async (path, form) => (await send(path, { method: 'POST', body: form })).json(),
      file: async path => (await send(path, {})).blob(),
    };
    const client = <Table extends ApiTable>(table: Table) => prepared(createClient(table, transport));
    return {
      /** The client of any table: `client(vehiclesTable).listVehicles()`. */
      client,
      auth: client(authTable),
      enterprise: client(enterpriseTable),
      assets: client(assetsTable),
      browserAgent: client(browserAgentTable),
      bookkeeping: client(bookkeepingTable),
      finance: client(financeTable),
      collaboration: client(collaborationTable),
      onboarding: client(onboardingTable),
    };
  }

  const people = company(server.kit);
  return {
    ...server,
    as,
    people,
    /** The clients of a person of the first team, by name. */
    signedIn(name: string) {
      // A name that nobody has fails here, rather than later as a refused request.
      const account = people.accounts.find(entry => entry.displayName === name);
      if (!account) throw new Error(`nobody is called ${name}`);
      return as(people.signIn(account.id, people.teams[0].id).token);
    },
  };
}
