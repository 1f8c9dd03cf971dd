import { useState } from 'react';
import type { CodeAllowedDomain } from '../../../../../common/api/code';
import { enterpriseApi } from '../../../api';
import { useRecord } from '../../../kit';

const byHostname = (domains: CodeAllowedDomain[]) => domains.toSorted((one, other) => one.hostname.localeCompare(other.hostname));
const listDomains = async () => byHostname((await enterpriseApi.listCodeAllowedDomains()).domains);

export type AllowedDomains = ReturnType<typeof useAllowedDomains>;

/** The team's safe domains: loaded when they are first shown, then edited in place from the server's responses. */
export function useAllowedDomains(shown: boolean) {
  const [wasShown, setWasShown] = useState(shown);
  if (shown && !wasShown) setWasShown(true);
  const list = useRecord('allowed-domains', wasShown ? 'all' : undefined, listDomains, { failureText: '安全域名加载失败' });

  function reloadAndFail(error: unknown): never {
    void list.reload(); // the change may have been saved although its response was lost
    throw error;
  }

  return {
    list,
    /** Waits for a create or update request and puts its domain into the list. */
    async store(request: Promise<{ domain: CodeAllowedDomain }>) {
      const { domain } = await request.catch(reloadAndFail);
      if (list.value) list.update(all => byHostname([...all.filter(({ id }) => id !== domain.id), domain]));
      else await list.reload();
    },
    async remove({ id }: CodeAllowedDomain) {
      await enterpriseApi.deleteCodeAllowedDomain(id).catch(reloadAndFail);
      list.update(all => all.filter(domain => domain.id !== id));
    },
  };
}
