import type { KnowledgeFolder, KnowledgeSource, KnowledgeSpace } from '../../../../common/api/library';
import { type Caller, company } from '../../company';
import { type Call, Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { seedFolders, seedSources, seedSpaces, sharedOwners } from './seed';

/** Deletion only marks a row, so that it can be restored. The contents of a deleted folder or space are hidden too. */
type Deletable<Row> = Row & { deletedAt?: string };
type Owner = { id: string };

export const baseIdOf = (spaceId: string) => `base-${spaceId}`;

/** The server's libraries: one for each team, plus the read-only ones. A shelf is the library of one owner. */
export function libraryShelves(kit: ServerKit) {
  const people = company(kit);
  const spaces = teamRecords<Deletable<KnowledgeSpace>>(kit, 'knowledge-spaces', '资料库', { start: seedSpaces });
  const folders = teamRecords<Deletable<KnowledgeFolder>>(kit, 'knowledge-folders', '目录', { start: seedFolders });
  const sources = teamRecords<Deletable<KnowledgeSource>>(kit, 'knowledge-sources', '资料', { start: owner => seedSources(kit, owner) });

  function of(owner: Owner) {
    /** A folder followed by its ancestors, nearest first. */
    function chain(folderId: string | undefined): Deletable<KnowledgeFolder>[] {
      const folder = folders.all(owner).find(({ id }) => id === folderId);
      return folder ? [folder, ...chain(folder.parentId)] : [];
    }
    const placeExists = (spaceId: string, folderId?: string) =>
      !spaces.find(owner, spaceId).deletedAt && chain(folderId).every(folder => !folder.deletedAt);
    const liveSpaces = () => spaces.all(owner).filter(space => !space.deletedAt);
    const liveFolders = () => folders.all(owner).filter(folder => placeExists(folder.spaceId, folder.id));
    const liveSources = () => sources.all(owner).filter(source => !source.deletedAt && placeExists(source.spaceId, source.folderId));
    const space = (id: string) => pick(liveSpaces(), id, '资料库');
    const folder = (id: string) => pick(liveFolders(), id, '目录');

    return {
      owner,
      chain,
      placeExists,
      liveSpaces,
      liveFolders,
      liveSources,
      space,
      folder,
      source: (id: string) => pick(liveSources(), id, '资料'),
      /** Validates a target location. Without a space id, the team's default space is used. */
      place(spaceId: string | undefined, folderId: string | undefined) {
        const { id } = space(spaceId || liveSpaces().find(entry => entry.isDefault)?.id || '');
        if (folderId && folder(folderId).spaceId !== id) throw new Refusal(400, '目录不在所选资料库中', 'WRONG_PLACE');
        return { spaceId: id, folderId: folderId ?? '', knowledgeBaseId: baseIdOf(id) };
      },
    };
  }

  const readable = ({ team }: Caller): Record<string, Owner> => ({
    self: team,
    dudarez: { id: `${sharedOwners.dudarez}-${team.id}` },
    public: { id: team.publicLibraryEnabled ? sharedOwners.public : sharedOwners.none },
  });

  return {
    spaces,
    folders,
    sources,
    of,
    /** The library that a request reads, chosen by its `dataSource`, else by its `spaceId`; the team's own by default. */
    reading(call: Pick<Call, 'token' | 'query'>) {
      const owners = readable(people.caller(call));
      const [dataSource, spaceId] = [call.query.get('dataSource'), call.query.get('spaceId')];
      const asked = Object.entries(owners).find(([name, owner]) =>
        dataSource ? name === dataSource : spaces.all(owner).some(({ id }) => id === spaceId),
      );
      return of(asked?.[1] ?? owners.self);
    },
    /** Every member may add files to the team's library, for example to save a generated picture. */
    adding: (call: Pick<Call, 'token'>) => of(people.caller(call).team),
    managing: (call: Pick<Call, 'token'>) => of(people.manager(call).team),
  };
}
export type Shelves = ReturnType<typeof libraryShelves>;
export type Shelf = ReturnType<Shelves['of']>;

function pick<Row extends { id: string }>(rows: Row[], id: string, title: string): Row {
  const row = rows.find(entry => entry.id === id);
  if (!row) throw new Refusal(404, `${title}不存在或已被删除`, 'NOT_FOUND');
  return row;
}

export function requiredName(text: string | undefined, what: string): string {
  if (!text?.trim()) throw new Refusal(400, `请填写${what}`, 'INVALID');
  return text.trim();
}
