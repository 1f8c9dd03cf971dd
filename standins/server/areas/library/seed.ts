/*
 * Holds the sample libraries and turns them into the rows that a new library starts with. The data
 * is written as nested levels, and spacesOf chooses the tree for an owner. The three exported
 * functions flatten that same tree into spaces, folders and sources, which refer to each other by
 * id and so have to agree. Building the sources also stores a real file for each document and
 * picture.
 */
import type { KnowledgeFolder, KnowledgeSource, KnowledgeSpace } from '../../../../common/api/library';
import { teamSeeds } from '../../companySeed';
import { drawPicture } from '../../drawPicture';
import type { ServerKit } from '../../kit';
import { makeDocx, storeFile } from '../../storage';

/** The owner ids of the read-only libraries. */
export const sharedOwners = { public: 'shared-public', dudarez: 'shared-mirror', none: 'shared-none' };

type Owner = { id: string };
/**
 * An item has one kind of content, and contentOf tells the kinds apart by which key is present.
 */
type Item = { title: string; tags?: string[] } & ({ text: string } | { url: string } | { paragraphs: string[] } | { picture: true });
/**
 * Spaces and folders share this shape, so one recursive walk can handle both.
 */
interface Level {
  id: string;
  name: string;
  folderType?: string;
  folders?: Level[];
  items?: Item[];
}
type Space = Level & KnowledgeSpace;

const pictures = (...titles: string[]): Item[] => titles.map(title => ({ title, picture: true }));
/**
 * The id is derived from the team, so team-studio gets space-team-studio. The isDefault flag makes
 * this space the fallback for new content and protects it from changes.
 */
const defaultSpace = (teamId: string): Space => ({
  id: `space-${teamId}`,
  name: '常用资料',
  description: '日常使用的文件、文本和链接',
  isDefault: true,
});

const priceTable = [
  '<h3>春季零售价</h3><table><tr><th>产品</th><th>规格</th><th>零售价</th><th>会员价</th></tr>',
  '<tr><td>明前龙井</td><td>100 克罐装</td><td>368 元</td><td>328 元</td></tr>',
  '<tr><td>九曲红梅</td><td>150 克罐装</td><td>158 元</td><td>138 元</td></tr></table>',
].join('');

const companySpaces: Space[] = [
  {
    ...defaultSpace(teamSeeds[0].id),
    folders: [
      {
        id: 'folder-products',
        name: '产品资料',
        folders: [
          {
            id: 'folder-longjing',
            name: '明前龙井',
            items: [
              {
                title: '明前龙井产品手册',
                tags: ['龙井', '产品'],
                paragraphs: [
                  '明前龙井产品手册',
                  '产自狮峰山核心产区，一芽一叶初展，清明前手工采摘。',
                  '建议用 85℃ 山泉水冲泡，茶水比 1:50。',
                ],
              },
              ...pictures('狮峰山茶园'),
            ],
          },
        ],
        items: [{ title: '春季价格表', tags: ['价格'], text: priceTable }],
      },
      {
        id: 'folder-stores',
        name: '门店运营',
        items: [
          {
            title: '门店接待规范',
            tags: ['门店'],
            text: '## 迎客\n\n1. 顾客进店 **10 秒内**问候\n2. 先奉一杯当季试饮茶\n\n> 不催单，不打断顾客品茶。',
          },
        ],
      },
      {
        id: 'folder-synced',
        name: 'Velin 同步',
        folderType: 'dudarez-folder',
        items: [{ title: '周会纪要', text: '本周完成春茶预售页面，下周核对包材到货。' }],
      },
    ],
    items: [
      { title: '公司简介', text: '杭州青岚茶业有限公司成立于 2016 年，经营西湖龙井与调饮茶，设有两家直营门店和线上旗舰店。' },
      { title: '线上旗舰店', url: 'https://shop.example.com/qinglan' },
      ...pictures('春茶礼盒主图', '西湖店门头'),
    ],
  },
  {
    id: 'space-brand',
    name: '品牌素材库',
    description: '海报、包装与门店视觉',
    items: pictures('青岚品牌主视觉', '山野茶事包装', '茶小满夏日海报'),
  },
];

/**
 * Chooses the tree by owner id. A shared id without content of its own gets no spaces, while any
 * other team starts with an empty default space.
 */
function spacesOf({ id }: Owner): Space[] {
  if (id === teamSeeds[0].id) return companySpaces;
  if (id === sharedOwners.public) {
    const items = [
      { title: '西湖龙井地理标志使用说明', text: '使用地理标志须注明产区与采摘年份，并加贴防伪标识。' },
      ...pictures('龙井产区风光'),
    ];
    return [{ id: 'space-public', name: '杭州茶产业公开库', items }];
  }
  // The mirror library's owner id includes the team id, so each team has its own, and only the
  // first team's has content.
  if (id === `${sharedOwners.dudarez}-${teamSeeds[0].id}`) return [{ id: 'space-mirror', name: 'Velin 素材', items: pictures('茶席陈列') }];
  return id.startsWith('shared-') ? [] : [defaultSpace(id)];
}

/** Flattens a space into its levels, each with its folder id, which is empty for the top level. */
function levelsOf(level: Level, parentId?: string): { level: Level; parentId?: string; folderId: string }[] {
  // An undefined parent marks the space itself, while an empty one marks a folder directly below
  // it. For the first space this gives folder-products the parent '' and folder-longjing the
  // parent 'folder-products'.
  const folderId = parentId === undefined ? '' : level.id;
  return [{ level, parentId, folderId }, ...(level.folders ?? []).flatMap(child => levelsOf(child, folderId))];
}

/**
 * Leaves out the nested folders and items, which are stored as rows of their own. The copies also
 * keep later changes to a row away from the constants above.
 */
export const seedSpaces = (owner: Owner): KnowledgeSpace[] =>
  spacesOf(owner).map(({ folders: _folders, items: _items, ...space }) => space);

/**
 * The first level is the space itself, so it is skipped. Folders without a type become 'custom'.
 */
export const seedFolders = (owner: Owner): KnowledgeFolder[] =>
  spacesOf(owner).flatMap(space =>
    levelsOf(space)
      .slice(1)
      .map(({ level: { id, name, folderType = 'custom' }, parentId }) => ({ id, name, folderType, parentId, spaceId: space.id })),
  );

/**
 * Ids count from 1 within each level, as in folder-longjing-item-1, so inserting an item shifts
 * the ids after it. The knowledge base id has to keep the form that baseIdOf builds, because moves
 * write that form. Update times step back 29 hours per item, so the first is 29 hours old, the
 * second 58, and earlier items look newer.
 */
export const seedSources = (kit: ServerKit, owner: Owner): KnowledgeSource[] =>
  spacesOf(owner).flatMap(space =>
    levelsOf(space).flatMap(({ level, folderId }) =>
      (level.items ?? []).map((item, index) => ({
        id: `${level.id}-item-${index + 1}`,
        spaceId: space.id,
        folderId,
        knowledgeBaseId: `base-${space.id}`,
        title: item.title,
        tags: item.tags ?? [],
        isActive: true,
        status: 'ready' as const,
        syncStatus: 'indexed',
        updatedAt: new Date(Date.now() - (index + 1) * 29 * 3_600_000).toISOString(),
        ...contentOf(kit, item),
      })),
    ),
  );

/**
 * Builds the fields that depend on the kind of item. Text and links need no file and return early.
 * Documents keep their paragraphs as searchable content beside the stored file, and pictures get a
 * short placeholder that contains the file name.
 */
function contentOf(kit: ServerKit, item: Item) {
  if ('text' in item) return { sourceType: 'text' as const, content: item.text };
  if ('url' in item) return { sourceType: 'url' as const, url: item.url };
  const isDocument = 'paragraphs' in item;
  const { url, name, size, type } = isDocument
    ? storeFile(kit, `${item.title}.docx`, makeDocx(item.paragraphs))
    : storeFile(kit, `${item.title}.jpg`, drawPicture({ width: 640, height: 480, caption: item.title }).toBuffer('image/jpeg'));
  const file = { filePath: url, originalFileName: name, fileSize: size, mimeType: type };
  return isDocument
    ? { ...file, sourceType: 'file' as const, content: item.paragraphs.join('\n\n') }
    : { ...file, sourceType: 'image' as const, content: `[图片:${name}]` };
}
