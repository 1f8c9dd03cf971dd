/*
 * Shows content along one of two paths. Text that looks like HTML is cleaned and set as inner
 * HTML; all other text is parsed as Markdown and rendered with the components declared below. Both
 * end in the same box, which supplies the shared styles and one click handler, and both use linkTo
 * and the table scroll class, so links and tables come out alike. A click on a picture stores it
 * in state, which opens the enlarged preview.
 */
import { toJsxRuntime } from 'hast-util-to-jsx-runtime';
import { Children, type ComponentProps, isValidElement, type MouseEvent, type ReactNode, useMemo, useState } from 'react';
import { Fragment, jsx, jsxs } from 'react/jsx-runtime';
import { Box, brandColor, FileIcon, fontSizes, OpenInNewIcon, sidewaysBar, uiColors } from '../../../kit';
import { OutsidePicture, parseMarkdown } from '../../../shared/thread';
import { lastPathSegment } from '../knowledgeItems';
import { cleanItemHtml, linkTo, looksLikeHtml, showAskedPicture, tableScrollClass } from './foreignContent';
import { KnowledgeImagePreview, type PreviewedImage } from './KnowledgeImagePreview';

interface KnowledgeContentViewerProps {
  content?: string;
  emptyText?: string;
  maxImageHeight?: number;
}

/** Shows an item's plain text, Markdown or HTML. */
export function KnowledgeContentViewer({ content = '', emptyText = '暂无正文内容', maxImageHeight = 420 }: KnowledgeContentViewerProps) {
  const [image, setImage] = useState<PreviewedImage>();
  const text = content.trim();
  // Opening the preview renders this component again. Keeping the same object avoids a second
  // parse and gives React no reason to reset the inner HTML, which would undo a picture that
  // showAskedPicture has placed in the DOM.
  const body = useMemo(
    () =>
      looksLikeHtml(text)
        ? { dangerouslySetInnerHTML: { __html: cleanItemHtml(text) } }
        : { children: toJsxRuntime(parseMarkdown(text), { Fragment, jsx, jsxs, components }) },
    [text],
  );
  // Stands after the hooks, because React needs them to run in the same order on each render.
  if (!text) return <Box sx={{ color: uiColors.muted }}>{emptyText}</Box>;

  // Listens on the box, since elements set as inner HTML carry no React handlers. A pressed
  // picture button is handled first and ends the call.
  function previewImage(event: MouseEvent) {
    if (event.target instanceof Element && showAskedPicture(event.target)) return event.preventDefault();
    if (!(event.target instanceof HTMLImageElement) || !event.target.src) return;
    // Keeps a picture inside a link from following that link, so the click opens the preview
    // instead.
    event.preventDefault();
    setImage({ src: event.target.src, alt: event.target.alt });
  }
  return (
    <>
      <Box data-selectable="" onClick={previewImage} sx={[look, { '& img': { maxHeight: maxImageHeight } }]} {...body} />
      <KnowledgeImagePreview image={image} onClose={() => setImage(undefined)} />
    </>
  );
}

/**
 * The optional tail permits a query or fragment: a.pdf?v=1 matches, a.pdfx does not.
 */
const documentEnding = /\.(pdf|docx?|xlsx?|pptx?|zip|rar|7z|csv|txt)([?#].*)?$/i;

/**
 * Joins the text of nested elements, so a label such as "plan" followed by a bold ".pdf" is tested
 * as "plan.pdf". Children.toArray drops null and booleans, which String would turn into words.
 */
const flatText = (node: ReactNode): string =>
  Children.toArray(node)
    .map(child => (isValidElement<{ children?: ReactNode }>(child) ? flatText(child.props.children) : String(child)))
    .join('');

function MarkdownLink({ href = '', children }: ComponentProps<'a'>) {
  const text = flatText(children).trim();
  // A paperclip at the start of the label, or a document ending on the address or the label, makes
  // an attachment. Its text is the label without the paperclip, then the last path segment, then a
  // fixed phrase.
  if (!text.startsWith('📎') && !documentEnding.test(href) && !documentEnding.test(text)) return <a {...linkTo(href)}>{children}</a>;
  return (
    <a {...linkTo(href)} data-attachment="">
      <FileIcon fontSize="small" />
      {text.replace(/^📎\s*/u, '') || lastPathSegment(href) || '查看附件'}
      <OpenInNewIcon sx={{ fontSize: 14 }} />
    </a>
  );
}

/**
 * Declared once at module level: functions created during rendering would be new component types
 * each time, and React would remount their content.
 */
const components = {
  a: MarkdownLink,
  p: (props: ComponentProps<'p'>) => <p data-keeps-lines="" {...props} />,
  li: (props: ComponentProps<'li'>) => <li data-keeps-lines="" {...props} />,
  img: ({ src, alt = '' }: ComponentProps<'img'>) =>
    src ? (
      <OutsidePicture url={src} name={alt}>
        <img src={src} alt={alt} loading="lazy" referrerPolicy="no-referrer" />
      </OutsidePicture>
    ) : null,
  table: (props: ComponentProps<'table'>) => (
    <div className={tableScrollClass}>
      <table {...props} />
    </div>
  ),
};

const line = `1px solid ${uiColors.border}`;
/**
 * Selectors go by element and attribute because the cleaned HTML has no components to style.
 * Paragraphs and items that contain blocks are left out of pre-line, or the newlines between those
 * blocks would show as well. Tables keep at least 520 pixels, so in a narrow box their wrapper
 * scrolls sideways.
 */
const look = {
  minWidth: 0,
  lineHeight: 1.75,
  overflowWrap: 'anywhere',
  userSelect: 'text',
  '& p, & ul, & ol, & blockquote, & pre': { mt: 0, mb: 1.25 },
  '& h1, & h2, & h3, & h4, & h5, & h6': { my: 1, fontSize: fontSizes.subtitle },
  // Plain text and extracted documents separate their lines with single line breaks. A Markdown <br> is followed by one too.
  '& [data-keeps-lines]:not(:has(p, ul, ol))': { whiteSpace: 'pre-line', '& br': { display: 'none' } },
  '& a[href]': { color: brandColor.main },
  '& a[data-attachment]': {
    display: 'inline-flex',
    alignItems: 'center',
    gap: 0.75,
    px: 1,
    py: 0.25,
    border: line,
    borderRadius: '6px',
    color: 'inherit',
    textDecoration: 'none',
  },
  '& button[data-outside-picture]': {
    px: 1.25,
    py: 0.5,
    border: line,
    borderRadius: '6px',
    font: 'inherit',
    background: 'none',
    cursor: 'pointer',
  },
  '& img': { display: 'block', maxWidth: '100%', objectFit: 'contain', cursor: 'zoom-in' },
  [`& .${tableScrollClass}`]: { overflowX: 'auto', mb: 1.25, ...sidewaysBar, scrollbarWidth: 'auto' },
  '& table': { width: '100%', minWidth: 520, borderCollapse: 'collapse' },
  '& th, & td': { px: 1, py: 0.5, border: line, textAlign: 'left', verticalAlign: 'top' },
  '& th': { fontWeight: 600, backgroundColor: uiColors.canvas },
  '& code': { px: 0.5, borderRadius: '4px', backgroundColor: uiColors.canvas },
  '& pre': {
    p: 1.5,
    overflowX: 'auto',
    borderRadius: '6px',
    fontSize: fontSizes.caption,
    color: uiColors.canvas,
    backgroundColor: uiColors.textStrong,
  },
  '& pre code': { p: 0, backgroundColor: 'transparent' },
  '& blockquote': { mx: 0, pl: 1.5, borderLeft: `3px solid ${uiColors.border}`, color: uiColors.muted },
} as const;
