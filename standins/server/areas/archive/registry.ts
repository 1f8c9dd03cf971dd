/*
 * Keeps each subject's shareholders, personnel and licences, and serves them together with a
 * relation graph. Every handler reaches its data through registryOf, which finds or creates the
 * subject's entry in the team's list. Reads go through the audience check, while changes go
 * through editableSubject and one shared set of handlers that differ only in the list they work on
 * and the function that checks the sent fields. The graph is computed anew for each read from the
 * registry's lists.
 */
import { randomUUID } from 'node:crypto';
import {
  type ArchiveSubject,
  type BusinessRegistryData,
  type EnterpriseLicense,
  type EnterprisePersonnel,
  type EnterpriseShareholder,
  registryTable,
} from '../../../../common/api/archive';
import { Refusal, type ServerKit } from '../../kit';
import { readStored } from '../../storage';
import { teamRecords } from '../../teamRecords';
import { seedRegistries } from './seed';
import { archiveReader, archiveSubjects, editableSubject } from './subjects';

/** A subject's registry data; `id` is the subject's id. */
export interface Registry extends Pick<BusinessRegistryData, 'externalProfile' | 'shareholders' | 'personnel' | 'licenses'> {
  id: string;
  /**
   * Investments and branches have no edit handlers here; they reach the client only as edges and
   * nodes of the graph.
   */
  investments: { name: string; ownershipRatio: number }[];
  branches: string[];
}

/**
 * Returns the entry inside the team's list, not a copy, so callers can change it in place and must
 * then save. A subject seen for the first time gets an empty entry, which is why this never
 * returns undefined.
 */
export function registryOf(kit: ServerKit, team: { id: string }, subject: ArchiveSubject): Registry {
  const all = teamRecords<Registry>(kit, 'archive-registries', '工商资料', { seed: () => seedRegistries(kit) }).all(team);
  if (!all.some(entry => entry.id === subject.id))
    all.push({ id: subject.id, externalProfile: {}, shareholders: [], personnel: [], licenses: [], investments: [], branches: [] });
  return all.find(entry => entry.id === subject.id)!;
}

export function serveRegistry(kit: ServerKit): void {
  type RecordCall<Row> = { token: string; params: Record<string, string>; filters: { subjectId?: string }; body?: Partial<Row> };

  /** Create, update and delete for one kind of record. `read` checks what was sent and returns the fields to keep. */
  function recordHandlers<Row extends { id: string }>(
    listOf: (registry: Registry) => Row[],
    read: (sent: Partial<Row>) => Omit<Row, 'id'>,
  ) {
    // The shared path of save and remove: checks the edit right, picks the list and locates the
    // row. Without an id the index is one past the end, so saving into a list of 3 rows writes
    // index 3 and appends. An id that isn't in the list gives -1 and is refused.
    function change<Answer>(call: RecordCall<Row>, work: (rows: Row[], index: number) => Answer): Answer {
      const { team, subject } = editableSubject(kit, call, call.filters.subjectId);
      const rows = listOf(registryOf(kit, team, subject));
      const index = call.params.id ? rows.findIndex(row => row.id === call.params.id) : rows.length;
      if (index < 0) throw new Refusal(404, '记录不存在或已被删除', 'NOT_FOUND');
      kit.records.save();
      return work(rows, index);
    }
    return {
      save: (call: RecordCall<Row>) =>
        change(call, (rows, index) => {
          // The whole row is replaced: a field left out of an update takes the default from
          // `read`, not its earlier value. The id is set last and comes from the path or a new
          // UUID, never from the body. If `read` refuses, the assignment doesn't happen and the
          // old row stays.
          rows[index] = { ...read(call.body ?? {}), id: call.params.id ?? randomUUID() } as Row;
          return { record: rows[index] };
        }),
      remove: (call: RecordCall<Row>) => change(call, (rows, index) => ({ removed: rows.splice(index, 1).length })),
    };
  }

  const reader = archiveReader(kit);
  const shareholders = recordHandlers(registry => registry.shareholders, readShareholder);
  const personnel = recordHandlers(registry => registry.personnel, readPerson);
  // Wrapped in a function because readLicense, unlike the other two readers, needs the kit to look
  // up the stored file.
  const licenses = recordHandlers(
    registry => registry.licenses,
    sent => readLicense(kit, sent),
  );

  kit.serve(registryTable, {
    getBusinessData(call) {
      const { team } = reader(call);
      const subject = archiveSubjects(kit).find(team, call.filters.subjectId ?? '');
      const registry = registryOf(kit, team, subject);
      const { registrationStatus, unifiedSocialCreditCode, legalRepresentative } = subject;
      const { externalProfile, shareholders, personnel, licenses } = registry;
      // These three values come from the subject's own profile, so the registry holds no second
      // copy that could differ.
      const businessProfile = { registrationStatus, unifiedSocialCreditCode, legalRepresentative };
      return { externalProfile, businessProfile, shareholders, personnel, licenses, graph: graphOf(subject.name, registry) };
    },
    createEnterpriseShareholder: shareholders.save,
    updateEnterpriseShareholder: shareholders.save,
    deleteEnterpriseShareholder: shareholders.remove,
    createEnterprisePersonnel: personnel.save,
    updateEnterprisePersonnel: personnel.save,
    deleteEnterprisePersonnel: personnel.remove,
    createEnterpriseLicense: licenses.save,
    updateEnterpriseLicense: licenses.save,
    deleteEnterpriseLicense: licenses.remove,
  });
}

/**
 * Links holders to the enterprise, and the enterprise to its investments and branches. Nodes are
 * identified by name, so a name that occurs in several relations becomes one node. Three holders
 * and one investment with distinct names give 4 edges and 5 nodes.
 */
function graphOf(own: string, { shareholders, investments, branches }: Registry): BusinessRegistryData['graph'] {
  const edge = (fromNodeId: string, relationType: string, toNodeId: string, ownershipRatio: number | null = null) => {
    return { fromNodeId, toNodeId, relationType, ownershipRatio };
  };
  const edges = [
    ...shareholders.map(holder => edge(holder.shareholderName, 'shareholder', own, holder.ownershipRatio)),
    ...investments.map(({ name, ownershipRatio }) => edge(own, 'investment', name, ownershipRatio)),
    ...branches.map(name => edge(own, 'branch', name)),
  ].map((entry, index) => ({ ...entry, id: `edge-${index + 1}` }));
  // The enterprise's own name goes in first, so it is the first node and is present even when
  // there are no edges.
  const names = new Set([own, ...edges.flatMap(({ fromNodeId, toNodeId }) => [fromNodeId, toNodeId])]);
  return { nodes: [...names].map(name => ({ id: name, name })), edges };
}

function required(text: string | undefined, message: string): string {
  if (!text?.trim()) throw new Refusal(400, message, 'FIELD_REQUIRED');
  return text.trim();
}

function readShareholder(sent: Partial<EnterpriseShareholder>): Omit<EnterpriseShareholder, 'id'> {
  const { shareholderType = '', ownershipRatio = null, subscribedCapital = null, paidCapital = null, remark = '' } = sent;
  const shareholderName = required(sent.shareholderName, '请填写股东名称');
  // Null means the ratio isn't known and is accepted. The bounds 0 and 100 are allowed, and the
  // negated range test also catches NaN.
  if (ownershipRatio !== null && !(ownershipRatio >= 0 && ownershipRatio <= 100))
    throw new Refusal(400, '持股比例应在 0 到 100 之间', 'INVALID_RATIO');
  if ([subscribedCapital, paidCapital].some(capital => capital !== null && !(capital >= 0)))
    throw new Refusal(400, '出资不能为负数', 'INVALID_CAPITAL');
  return { shareholderName, shareholderType, ownershipRatio, subscribedCapital, paidCapital, remark };
}

function readPerson({ name, position = '', isCurrent = true, remark = '' }: Partial<EnterprisePersonnel>): Omit<EnterprisePersonnel, 'id'> {
  return { name: required(name, '请填写姓名'), position, isCurrent, remark };
}

function readLicense(kit: ServerKit, sent: Partial<EnterpriseLicense>): Omit<EnterpriseLicense, 'id'> {
  const name = required(sent.name, '请填写证照名称');
  const imageUrl = required(sent.imageUrl, '请上传证照文件');
  // The stored file is looked up only when no file name was sent.
  const imageFileName = sent.imageFileName || readStored(kit, imageUrl).name;
  // Only a literal true counts as long-term; a missing value or the text 'true' is stored as
  // false.
  return { name, imageUrl, imageFileName, validUntil: sent.validUntil ?? '', isLongTerm: sent.isLongTerm === true };
}
