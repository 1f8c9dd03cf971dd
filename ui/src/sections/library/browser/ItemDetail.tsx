/*
 * Shows one item in full: type, status and tags on top, then its picture, file card, link,
 * actions, summary and text. ItemDetail starts from the item the browser already holds, loads the
 * complete record and hands it to ItemBody once it has arrived. While that record is being
 * processed it is reloaded on a timer, and a changed title is written back into the browser's
 * position. Editing opens a dialog through the browser, while recognition is started directly from
 * the body.
 */
import { type ReactNode, useEffect } from 'react';
import { enterpriseApi } from '../../../api';
import type { KnowledgeSource } from '../../../api/library';
import { repeat } from '../../../host/repeat';
import {
  Box,
  Button,
  Chip,
  downloadFile,
  fontSizes,
  formatShanghaiDateTime,
  LoadFailure,
  LoadingBlock,
  OpenInNewIcon,
  oneLine,
  panelRadius,
  plainFileName,
  SparkIcon,
  ToneChip,
  uiColors,
  useRecord,
  useSave,
} from '../../../kit';
import {
  formatItemFileSize,
  isImageSource,
  knowledgeData,
  knowledgeFileName,
  knowledgeFileUrl,
  linkAddress,
  shownText,
  typeLabels,
} from '../knowledgeItems';
import { linkTo } from '../viewer/foreignContent';
import { KnowledgeContentViewer } from '../viewer/KnowledgeContentViewer';
import type { Browser } from './browser';
import { SourceTypeIcon } from './pictures';

/**
 * Pause between reloads while an item is being parsed, in milliseconds.
 */
const processingEveryMs = 1500;

/**
 * The processing and error states win over the sync state, because an item that is not parsed yet
 * cannot be cited whatever syncStatus says. A ready item with syncStatus indexed reads 可引用;
 * another syncStatus is shown as it came from the server.
 */
function statusText({ status, syncStatus }: KnowledgeSource) {
  if (status === 'processing') return '解析中';
  if (status === 'error') return '解析失败';
  return syncStatus === 'indexed' ? '可引用' : syncStatus;
}

/** The open item with its full content, polled while the server is still parsing it. */
export function ItemDetail({ browser, item }: { browser: Browser; item: KnowledgeSource }) {
  const { dataSource, setPosition } = browser;
  // Keyed by the item's id, so opening another item loads another record.
  const { value, loading, reload } = useRecord(
    knowledgeData,
    item.id,
    id => enterpriseApi.getKnowledgeSource(id, { dataSource, spaceId: item.spaceId }),
    { failureText: '资料加载失败' },
  );
  const whole = value?.source;
  // Until the full record arrives, the header is drawn from the entry the user clicked, so type,
  // tags and time are there at once. The body waits for the full record.
  const source = whole ?? item;
  // Looks at the loaded record and not at the clicked entry, so polling starts only after the
  // first load and ends once a reload reports another status.
  const processing = whole?.status === 'processing';
  // The value returned by repeat becomes the effect's cleanup, which ends the timer when
  // processing finishes or the detail unmounts.
  useEffect(() => (processing ? repeat(processingEveryMs, reload) : undefined), [processing, reload]);
  // The frame around the detail shows the title, which may have changed.
  useEffect(() => {
    // The id check keeps a late answer from replacing an item the user has since switched to. The
    // title check returns the same position object when nothing changed, so polling does not
    // produce a new position on each reload.
    if (whole)
      setPosition(position =>
        position.item?.id === whole.id && position.item.title !== whole.title ? { ...position, item: whole } : position,
      );
  }, [whole, setPosition]);

  return (
    <Box data-knowledge-detail="" sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 }}>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 0.75 }}>
        <Chip label={typeLabels[source.sourceType]} />
        <ToneChip label={statusText(source)} tone={source.status === 'ready' && source.syncStatus === 'indexed' ? 'success' : 'neutral'} />
        {source.tags?.map((tag, index) => (
          <Chip key={index} variant="outlined" label={tag} />
        ))}
        <Box sx={{ ml: 'auto', fontSize: fontSizes.caption, color: uiColors.muted }}>
          更新时间 {formatShanghaiDateTime(source.updatedAt)}
        </Box>
      </Box>
      {whole ? <ItemBody browser={browser} source={whole} /> : loading ? <LoadingBlock height={260} /> : <LoadFailure onReload={reload} />}
    </Box>
  );
}

/**
 * Expects the full record. The picture and the file card are independent, so an item can show
 * both.
 */
function ItemBody({ browser, source }: { browser: Browser; source: KnowledgeSource }) {
  const recognize = useSave(knowledgeData, (id: string) => enterpriseApi.recognizeKnowledgeSource(id), {
    success: '已开始识别',
    failure: '识别失败',
  });
  // An empty address means there is no file to show, which turns off the picture, the file card
  // and the recognition button together.
  const address = knowledgeFileUrl(source);
  const isImage = address !== '' && isImageSource(source);
  const hasFile = address !== '' && (source.sourceType === 'file' || source.sourceType === 'image');
  const isLink = source.sourceType === 'url' || source.sourceType === 'link';
  // linkTo may yield nothing for an address, and then the open button is left out while the plain
  // URL text still shows.
  const link = isLink ? linkTo(linkAddress(source)) : undefined;
  // Trimming makes a summary of blanks count as missing. The text part also appears when there is
  // no summary, so at least one part is rendered even if both are empty.
  const [summary, text] = [source.summary?.trim(), shownText(source)];
  return (
    <>
      {isImage && (
        <Box
          component="img"
          src={address}
          alt={source.title}
          sx={{
            width: '100%',
            minHeight: 320,
            maxHeight: 460,
            objectFit: 'contain',
            borderRadius: panelRadius,
            backgroundColor: uiColors.canvas,
          }}
        />
      )}
      {hasFile && <FileCard source={source} address={address} />}
      {isLink && source.url && <Box sx={{ overflowWrap: 'anywhere', color: uiColors.muted }}>{source.url}</Box>}
      {(link || browser.editable) && (
        <Box sx={{ display: 'flex', gap: 1 }}>
          {link && (
            <Button {...link} variant="outlined" startIcon={<OpenInNewIcon />}>
              打开链接
            </Button>
          )}
          {browser.editable && (isImage || hasFile) && (
            <Button
              variant="outlined"
              startIcon={<SparkIcon />}
              disabled={recognize.busy || source.status === 'processing'}
              onClick={() => recognize.run(source.id)}
            >
              {isImage ? '识别图片内容' : '识别资料内容'}
            </Button>
          )}
          {browser.editable && (
            <Button variant="outlined" color="inherit" onClick={() => browser.setDialog({ kind: 'item', source })}>
              编辑资料
            </Button>
          )}
        </Box>
      )}
      {summary && (
        <Part title="摘要">
          <KnowledgeContentViewer content={summary} />
        </Part>
      )}
      {(text || !summary) && (
        <Part title="正文">
          <KnowledgeContentViewer content={text} />
        </Part>
      )}
    </>
  );
}

/**
 * Opening depends on linkTo accepting the address, while downloading is offered regardless. The
 * line below the name falls back from the formatted size to the MIME type and then to a general
 * label.
 */
function FileCard({ source, address }: { source: KnowledgeSource; address: string }) {
  // The same name is used for the label and the download, so the saved file is called what the
  // card shows.
  const name = plainFileName(knowledgeFileName(source));
  const link = linkTo(address);
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, p: 1.5, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius }}>
      <SourceTypeIcon source={source} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={oneLine}>{name}</Box>
        <Box sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted }}>
          {formatItemFileSize(source.fileSize) || source.mimeType || '文件资料'}
        </Box>
      </Box>
      {link && <Button {...link}>打开</Button>}
      <Button onClick={() => downloadFile(address, name)}>下载</Button>
    </Box>
  );
}

/**
 * The title is also the section's accessible name, so screen readers can tell the summary from the
 * text.
 */
function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title}>
      <Box sx={{ mb: 0.75, fontWeight: 600 }}>{title}</Box>
      {children}
    </section>
  );
}
