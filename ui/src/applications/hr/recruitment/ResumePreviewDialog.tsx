/*
 * Shows a résumé in a large dialog, either as page pictures or as a drawn Word document.
 * loadPreview asks for the manifest first, because its kind decides what to fetch and how. The
 * dialog loads through useRecord and shows one of several states: no file, loading, error, pages
 * or drawing. A refresh raises the attempt number, which is the key of the record.
 */
import { useCallback, useEffect, useState } from 'react';
import {
  Box,
  Button,
  EmptyState,
  ErrorIcon,
  failingWith,
  OverlayFrame,
  plainFileName,
  RegionalLoading,
  Typography,
  uiColors,
  useRecord,
} from '../../../kit';
import { inRow } from './pieces';
import { renderWordDocument } from './renderWordDocument';
import { type ResumeFile, useResumeDownload } from './resumeFiles';

/**
 * One of the two is set and the other is undefined, which lets the dialog test either property
 * without a separate kind.
 */
type Preview = { pages: Blob[]; drawing?: undefined } | { pages?: undefined; drawing: HTMLElement };

async function loadPreview(file: ResumeFile): Promise<Preview> {
  const manifest = await file.manifest();
  if (manifest.kind === 'pdf') {
    // Pages are numbered from 1, so index 0 asks for page 1. The requests run side by side and
    // Promise.all keeps their order; a single failed page fails the whole preview.
    const pages = Array.from({ length: manifest.pageCount }, (_, index) => file.content({ page: index + 1 }));
    return { pages: await Promise.all(pages).catch(failingWith('PDF 简历加载失败')) };
  }
  const failure = 'Word 简历渲染失败';
  // Fetching and drawing fail with the same text, so the user reads one message whichever step
  // broke.
  const content = await file.content('document').catch(failingWith(failure));
  // The previewer's own messages about a damaged or old file are technical English.
  const drawing = await renderWordDocument(content).catch(() => Promise.reject(new Error(failure)));
  return { drawing };
}

export function ResumePreviewDialog({ file, onClose }: { file: ResumeFile; onClose(): void }) {
  const [attempt, setAttempt] = useState(0);
  const [zoomPercent, setZoomPercent] = useState(100);
  const hasFile = !!file.fileName;
  // Without a file name there is no key. With one, the key is '0' at first and '1' after the first
  // refresh.
  const { value, loading, error } = useRecord('hr-resume-preview', hasFile ? String(attempt) : undefined, () => loadPreview(file), {
    failureText: '简历预览加载失败',
    once: true,
  });
  const download = useResumeDownload();
  const reload = () => {
    setAttempt(attempt + 1);
    setZoomPercent(100);
  };

  // Zoom applies to pages alone, as it sets the width of their column. It moves in steps of 20
  // from 100, so 80 and 60 are the values below, and the buttons stop at 60 and 200.
  const footer = (
    <>
      {value?.pages && (
        <Box sx={{ ...inRow, mr: 'auto' }}>
          <Button color="inherit" disabled={zoomPercent <= 60} onClick={() => setZoomPercent(zoomPercent - 20)}>
            缩小
          </Button>
          <Button color="inherit" disabled={zoomPercent >= 200} onClick={() => setZoomPercent(zoomPercent + 20)}>
            放大
          </Button>
          <Typography variant="caption" color="textSecondary">
            共 {value.pages.length} 页，向下滑动查看
          </Typography>
        </Box>
      )}
      <Button variant="outlined" disabled={!hasFile || loading} onClick={reload}>
        刷新
      </Button>
      <Button variant="contained" disabled={!hasFile || download.busy} onClick={() => download.run(file)}>
        下载原文件
      </Button>
    </>
  );
  return (
    <OverlayFrame
      flush
      title={`${file.candidateName || '候选人'} · 简历预览`}
      subtitle={plainFileName(file.fileName) || '简历文件'}
      closeLabel="关闭简历预览"
      width={Math.min(1280, window.innerWidth * 0.9)}
      height={window.innerHeight * 0.9}
      footer={footer}
      onClose={onClose}
    >
      {/* `contain` keeps whatever a document positions inside this area. */}
      <Box
        role="region"
        aria-label="简历内容"
        tabIndex={0}
        sx={{ flex: 1, p: 2, overflow: 'auto', contain: 'paint', backgroundColor: uiColors.canvas }}
      >
        {!hasFile && <EmptyState title="暂无可预览简历" description="该候选人还没有上传简历附件。" sx={{ height: '100%' }} />}
        {loading && <RegionalLoading minHeight="100%" />}
        {error && <EmptyState icon={<ErrorIcon />} title={error} description="可以刷新重试，或下载原文件查看。" sx={{ height: '100%' }} />}
        {value?.drawing && <WordPages drawing={value.drawing} />}
        {value?.pages && (
          <Box sx={{ display: 'grid', gap: 2, mx: 'auto', width: `${zoomPercent}%` }}>
            {value.pages.map((page, index) => (
              <PdfPage key={index} picture={page} number={index + 1} />
            ))}
          </Box>
        )}
      </Box>
    </OverlayFrame>
  );
}

/**
 * The drawing is a finished DOM element, which React can't render as a child, so it is put into
 * the box by hand. useCallback keeps the ref the same between renders; a new function each time
 * would make React detach and insert the drawing again. On unmount box is null and nothing
 * happens.
 */
function WordPages({ drawing }: { drawing: HTMLElement }) {
  return <div ref={useCallback((box: HTMLDivElement | null) => box?.replaceChildren(drawing), [drawing])} />;
}

function PdfPage({ picture, number }: { picture: Blob; number: number }) {
  const [address, setAddress] = useState<string>();
  // An object URL keeps its blob in memory until it is revoked. The cleanup does that when the
  // picture changes and when the page unmounts. The address is set after the first render, so the
  // image has no source until then.
  useEffect(() => {
    const made = URL.createObjectURL(picture);
    setAddress(made);
    return () => URL.revokeObjectURL(made);
  }, [picture]);
  return <Box component="img" src={address} alt={`简历第 ${number} 页`} sx={{ width: '100%', backgroundColor: uiColors.surface }} />;
}
