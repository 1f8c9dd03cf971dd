/*
 * Loads a picker's employees in pages of 50 and holds the rows, the loading phase and whether the
 * last attempt failed. A change of scope or keyword starts again at page 1, and `reload` and
 * `loadMore` go through the same `load`. Each request takes a number, and an answer whose number
 * is no longer the newest changes nothing.
 */
import { useEffect, useRef, useState } from 'react';
import type { EmployeePickerItem, enterpriseApi } from '../../api';
import { sentenceOf } from '../data/errorTexts';
import { useLatest } from '../data/useLatest';
import { toast } from '../layout';

export type { EmployeePickerItem };

/** The employee picker's data source: the server's API, unless a sample or test provides another. */
export type EmployeeSource = Pick<
  typeof enterpriseApi,
  | 'listEmployeePickerDepartments'
  | 'listEmployeePickerEmployees'
  | 'listEmployeePickerRecents'
  | 'saveEmployeePickerRecents'
  | 'clearEmployeePickerRecents'
  | 'resolveEmployeePickerItems'
>;

/**
 * `departmentId` is passed on only when the kind is `department`.
 */
export interface EmployeeScope {
  kind: 'recent' | 'all' | 'unassigned' | 'resigned' | 'department';
  departmentId?: string;
}

const pageSize = 50;
const fold = (text: string) => text.toLocaleLowerCase('zh-CN');
const searchable = (item: EmployeePickerItem) => [item.realName, item.aliasName, item.employeeNo, item.positionName, item.departmentName];

/** The employees of a scope, page by page; only the response to the latest request is used. */
export function useEmployeeList(
  source: EmployeeSource,
  scope: EmployeeScope,
  keyword: string,
  isListed: (item: EmployeePickerItem) => boolean,
) {
  const [state, setState] = useState<{ items: EmployeePickerItem[]; hasMore: boolean }>({ items: [], hasMore: false });
  const [loading, setLoading] = useState<'first' | 'more'>();
  const [failed, setFailed] = useState(false);
  // Cleaning up the effect raises this number as well, so answers that arrive after a new query or
  // unmounting are ignored.
  const request = useRef(0);
  // This moves only when a page has arrived, so `loadMore` after a failure asks for the same page
  // again.
  const page = useRef(1);
  const latest = useLatest({ source, scope, keyword, isListed });

  async function load(wanted: number): Promise<void> {
    const { source, scope, keyword, isListed } = latest.current;
    const own = ++request.current;
    setLoading(wanted > 1 ? 'more' : 'first');
    setFailed(false);
    try {
      // Recent employees come in one answer and are searched here, while for other scopes the
      // keyword goes to the source.
      if (scope.kind === 'recent') {
        const { items } = await source.listEmployeePickerRecents();
        const found = items.filter(
          item => isListed(item) && (!keyword || searchable(item).some(text => fold(text ?? '').includes(fold(keyword)))),
        );
        if (request.current === own) setState({ items: found, hasMore: false });
      } else {
        const answer = await source.listEmployeePickerEmployees({
          scope: scope.kind,
          ...(scope.kind === 'department' && { departmentId: scope.departmentId }),
          ...(keyword && { keyword }),
          page: wanted,
          pageSize,
        });
        if (request.current !== own) return;
        page.current = wanted;
        // Employees with other statuses are filtered out, so detect the end from the pages loaded, not the rows shown.
        const hasMore = answer.items.length > 0 && wanted * pageSize < answer.total;
        // Page 1 replaces the rows and later pages are appended. With a total of 70, page 1 has
        // more because 50 is below 70, and page 2 ends the list because 100 is not.
        setState(old => ({ items: [...(wanted > 1 ? old.items : []), ...answer.items.filter(isListed)], hasMore }));
      }
    } catch (failure) {
      if (request.current !== own) return;
      setFailed(true);
      toast.error(sentenceOf(failure, '员工列表加载失败'));
    } finally {
      // An overtaken request must not end the loading state of the newer one.
      if (request.current === own) setLoading(undefined);
    }
  }

  // A new query starts at the first page.
  useEffect(() => {
    void load(1);
    return () => {
      request.current++;
    };
  }, [scope.kind, scope.departmentId, keyword]);

  return { ...state, loading, failed, reload: () => load(1), loadMore: () => load(page.current + 1) };
}
