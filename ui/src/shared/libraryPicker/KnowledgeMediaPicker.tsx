/*
 * Lets the user gather items from several places of the library and hands them over on
 * confirmation. The outer component remembers the tab, the dialog holds the choices, and the
 * browser below it holds the space, folder path and search. Moving about replaces just the
 * listing, so choices survive it. Clicking a row sends the item up to the dialog, which adds or
 * removes its key and passes the result back down as the row's state.
 */
import { useRef, useState } from 'react';
import { enterpriseApi } from '../../api';
import type { KnowledgeDataSource, KnowledgeFolder, KnowledgeSource } from '../../api/library';
import {
  Box,
  Button,
  DialogButtons,
  isComposing,
  LoadingBlock,
  OverlayFrame,
  Tab,
  Tabs,
  TextField,
  uiColors,
  useRecord,
  useWorkspaceWording,
} from '../../kit';
import { MediaPickerEmptyState, PickerList } from './PickerList';
import { loadPickerListing, mediaNouns, type PickerMediaType } from './pickerItems';
import { FolderPath, SpaceChips } from './places';

interface KnowledgeMediaPickerProps {
  open?: boolean;
  /** Also called after a confirmation. */
  onClose(): void;
  /** The chosen keys: addresses, or with `onConfirmSources` item ids. */
  onConfirm?(keys: string[]): void;
  onConfirmSources?(items: KnowledgeSource[]): void;
  /** The keys that are chosen when it opens. */
  selectedUrls?: string[];
  maxSelections?: number;
  title?: string;
  mediaType?: PickerMediaType;
}

/**
 * The keys are the data sources sent to the server, and their order is the order of the tabs.
 */
const teamSources = { self: '团队资料库', dudarez: 'Velin 资料库', public: '公开品牌库' };
const personalSources = { self: '我的资料' };

/** Picks images, videos, files or texts from the knowledge library. It stays mounted and reopens on the last tab. */
export function KnowledgeMediaPicker({ open = true, selectedUrls = [], maxSelections = 6, ...props }: KnowledgeMediaPickerProps) {
  // Kept outside the dialog, which is unmounted on closing and so loses its choices, place and
  // search.
  const [tab, setTab] = useState<KnowledgeDataSource>('self');
  if (!open) return null;
  // The key is built from the contents, so an equal list in a new array keeps the user's choices,
  // while a different preset or limit starts the dialog afresh. A preset longer than the limit is
  // cut: five keys with a limit of three leave the first three.
  return (
    <PickerDialog
      key={JSON.stringify([selectedUrls, maxSelections])}
      {...props}
      preset={selectedUrls.slice(0, maxSelections)}
      max={maxSelections}
      tab={tab}
      onTab={setTab}
    />
  );
}

interface PickerDialogProps extends KnowledgeMediaPickerProps {
  preset: string[];
  max: number;
  tab: KnowledgeDataSource;
  onTab(tab: KnowledgeDataSource): void;
}

function PickerDialog({ preset, max, tab, onTab, title = '从资料库选择图片', mediaType = 'image', ...caller }: PickerDialogProps) {
  const sources = useWorkspaceWording().personal ? personalSources : teamSources;
  // A tab remembered from a team workspace may not exist in a personal one; it then falls back to
  // the user's own library.
  const dataSource = tab in sources ? tab : 'self';
  const [chosen, setChosen] = useState(preset);
  // Chosen items may lie in a folder that is no longer listed, so they are kept here for the
  // confirmation. A ref is enough, as nothing on screen depends on it.
  const seen = useRef(new Map<string, KnowledgeSource>());
  // Must give the same form of key as the preset, or an item chosen before would not show as
  // chosen. An item without an address goes by its id.
  const keyOf = (item: KnowledgeSource) => String(caller.onConfirmSources ? item.id : item.url || item.id);

  function toggle(item: KnowledgeSource) {
    const key = keyOf(item);
    seen.current.set(String(item.id), item);
    // A chosen key is removed even at the limit. A new one is appended while there is room; with
    // three of three chosen the same array comes back and nothing changes.
    setChosen(keys => (keys.includes(key) ? keys.filter(other => other !== key) : keys.length < max ? [...keys, key] : keys));
  }

  function confirm() {
    caller.onConfirm?.(chosen);
    // Here the keys are item ids, matching the map. A key with no remembered item is left out.
    caller.onConfirmSources?.(chosen.flatMap(key => seen.current.get(key) ?? []));
    caller.onClose();
  }

  return (
    <OverlayFrame
      title={title}
      width={720}
      height={660}
      flush
      onClose={caller.onClose}
      footer={
        <>
          <Box sx={{ flex: 1, color: uiColors.muted }}>
            已选择 {chosen.length}/{max} 项
          </Box>
          <DialogButtons disabled={chosen.length === 0} onCancel={caller.onClose} onConfirm={confirm}>
            确定选择
          </DialogButtons>
        </>
      }
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1.5, flex: 1, minWidth: 0, px: 3, pt: 1, pb: 2 }}>
        <Tabs value={dataSource} onChange={(_, next) => onTab(next)} sx={{ flexShrink: 0 }}>
          {Object.entries(sources).map(([key, label]) => (
            <Tab key={key} value={key} label={label} />
          ))}
        </Tabs>
        <SourceBrowser dataSource={dataSource} mediaType={mediaType} isChosen={item => chosen.includes(keyOf(item))} onToggle={toggle} />
      </Box>
    </OverlayFrame>
  );
}

interface SourceBrowserProps {
  dataSource: KnowledgeDataSource;
  mediaType: PickerMediaType;
  isChosen(item: KnowledgeSource): boolean;
  onToggle(item: KnowledgeSource): void;
}

/**
 * Browses one data source. The text in the field and the search in force are separate, so the
 * server is asked on Enter or the button and not with every letter.
 */
function SourceBrowser({ dataSource, mediaType, ...choice }: SourceBrowserProps) {
  const [place, setPlace] = useState({ dataSource, spaceId: '', path: [] as KnowledgeFolder[] });
  // Spaces and folders belong to one source. Setting state while rendering makes React render
  // again at once, before the old place can appear under the new tab; the condition is false by
  // then, which ends the repetition.
  if (place.dataSource !== dataSource) setPlace({ dataSource, spaceId: '', path: [] });
  const [typed, setTyped] = useState('');
  const [search, setSearch] = useState('');
  const noun = mediaNouns[mediaType];

  const offered = useRecord('picker-spaces', dataSource, () => enterpriseApi.listKnowledgeSpaces({ dataSource }));
  const spaces = offered.value?.spaces ?? [];
  // Until the user picks a space, the first one offered is shown.
  const spaceId = place.spaceId || spaces[0]?.id;
  const query = { spaceId, folderId: place.path.at(-1)?.id, search };
  // The key holds every input of the loader, so a change of space, folder, search or media type
  // gives a different record. At the root folderId is undefined and the loader fills in the root
  // folder.
  const listing = useRecord('picker-items', spaceId && JSON.stringify([query, mediaType]), () => loadPickerListing(query, mediaType));

  function type(text: string) {
    setTyped(text);
    // Emptying the field ends the search at once and brings the folder back.
    if (!text.trim()) setSearch('');
  }
  // The path is cleared because its folders belong to the former space, and unsent text in the
  // field goes with it.
  function chooseSpace(id: string) {
    setPlace({ dataSource, spaceId: id, path: [] });
    type('');
  }
  // Keeps the source and space; the path runs from the top folder down to the open one.
  const walkTo = (path: KnowledgeFolder[]) => setPlace({ ...place, path });

  function list() {
    // Comes before the checks for emptiness, which would otherwise report an empty library while
    // the answer is on its way.
    if (offered.loading || listing.loading) return <LoadingBlock height={260} />;
    if (spaces.length === 0) return <MediaPickerEmptyState mediaType="image" text="暂无可用资料库" />;
    // A search with no match and an empty folder get different texts, for images "未找到匹配的图片" and
    // "当前文件夹暂无图片".
    if (!listing.value || listing.value.folders.length + listing.value.items.length === 0)
      return <MediaPickerEmptyState mediaType={mediaType} text={`${search ? '未找到匹配的' : '当前文件夹暂无'}${noun}`} />;
    return <PickerList {...listing.value} {...choice} mediaType={mediaType} onOpen={folder => walkTo([...place.path, folder])} />;
  }

  // A search covers the whole space, so during one the space chips are hidden and the path is
  // shown empty and disabled.
  return (
    <>
      {!search && spaces.length > 0 && <SpaceChips spaces={spaces} chosenId={spaceId} onChoose={chooseSpace} />}
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 1 }}>
        <FolderPath path={search ? [] : place.path} disabled={search !== ''} onChange={walkTo} />
        <Box sx={{ display: 'flex', gap: 1, flexShrink: 0 }}>
          <TextField
            value={typed}
            placeholder={`搜索${noun}名称或关键词`}
            onChange={event => type(event.target.value)}
            onKeyDown={event => {
              // While an input method is composing, Enter accepts the suggested characters and
              // must not start a search.
              if (event.key !== 'Enter' || isComposing(event)) return;
              event.preventDefault();
              setSearch(typed.trim());
            }}
            slotProps={{ htmlInput: { 'aria-label': `搜索${noun}` }, input: { sx: { height: 32 } } }}
          />
          <Button variant="outlined" disabled={!typed.trim()} onClick={() => setSearch(typed.trim())}>
            搜索
          </Button>
        </Box>
      </Box>
      <Box sx={{ display: 'flex', flexDirection: 'column', flex: 1, minHeight: 260 }}>{list()}</Box>
    </>
  );
}
