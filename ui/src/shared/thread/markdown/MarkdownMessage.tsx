/*
 * Turns a message's text into React elements: it is folded if very long, cleaned, parsed into a
 * tree and drawn with special components for links, images, code blocks and tables. `completed`
 * and `messageKey` together give the key for the caches and the expanded state, so without both a
 * text is never folded. A streaming text is split into pieces, and `Blocks` skips those that
 * didn't change. Links are sorted into file cards, real links and plain text by their address and
 * name.
 */
import { type Components, toJsxRuntime } from 'hast-util-to-jsx-runtime';
import { type ComponentProps, memo, useMemo, useReducer } from 'react';
import { Fragment, jsx, jsxs } from 'react/jsx-runtime';
import { Box, Button, brandColor, designTokens, fontSizes, Link, sidewaysBar, uiColors } from '../../../kit';
import { ConversationImage } from './ConversationImage';
import { FileAttachmentChip } from './FileAttachmentChip';
import { MessageCodeBlock } from './MessageCodeBlock';
import { attachmentExtensionPattern, fileNameFromLink, restoreWindowsPath } from './messageLinks';
import { OutsidePicture } from './OutsidePicture';
import { cleanedText, documentTree, isMessageExpanded, setMessageExpanded } from './renderCaches';
import { splitStreamingText } from './splitStreamingText';

interface MarkdownMessageProps {
  content: string;
  selectable?: boolean;
  fontSize?: number;
  lineHeight?: number;
  imageMaxWidth?: number | string;
  imageMaxHeight?: number | string;
  /** Must be stable: a new function renders the text again. */
  onImageClick?(remoteUrl: string, displayUrl: string): void;
  preserveSoftBreaks?: boolean;
  /** The folder against which relative file references resolve. */
  projectRoot?: string;
  resourceDeviceId?: string;
  /** With `completed`, the text is parsed only once and folded when it is very long. */
  messageKey?: string;
  completed?: boolean;
  /** The text is still growing: only its last blocks are parsed again. */
  streaming?: boolean;
  /**
   * Disables the fold button, whose click would change the message's height in the middle of a
   * scroll.
   */
  isUserScrolling?: boolean;
}

/**
 * A text of exactly 6000 characters is shown whole; one of 6001 is cut to its first 2600 and an
 * ellipsis.
 */
const foldAbove = 6000;
const foldedLength = 2600;

/** A text with Markdown markup, such as an answer of the AI. HTML in it is never drawn. */
export const MarkdownMessage = memo(function MarkdownMessage({
  content,
  selectable = true,
  fontSize = fontSizes.body,
  lineHeight = fontSize <= 12.5 ? 1.65 : 1.85,
  imageMaxWidth,
  imageMaxHeight,
  onImageClick,
  preserveSoftBreaks = false,
  projectRoot,
  resourceDeviceId,
  messageKey,
  completed = false,
  streaming = false,
  isUserScrolling = false,
}: MarkdownMessageProps) {
  // The expanded state is kept in `renderCaches` and not in React state, so a click has to ask for
  // the new render itself.
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const cacheKey = completed ? messageKey : undefined;
  const foldKey = content.length > foldAbove ? cacheKey : undefined;
  const folded = Boolean(foldKey && !isMessageExpanded(foldKey));
  const text = cleanedText(folded ? `${content.slice(0, foldedLength)}\n\n…` : content, cacheKey);
  // New functions would be new component types to React, which would mount every link and image
  // again, and a new object would also defeat the `memo` of `Blocks`.
  const components = useMemo(() => renderers(projectRoot, resourceDeviceId, onImageClick), [projectRoot, resourceDeviceId, onImageClick]);
  // With a click handler, images default to at most 320 by 360 pixels; without one, only the width
  // is limited. A limit from the host wins over both defaults.
  const imageLimits = {
    maxWidth: imageMaxWidth ?? (onImageClick ? 'min(320px, 100%)' : '100%'),
    maxHeight: imageMaxHeight ?? (onImageClick ? 360 : undefined),
  };
  return (
    <>
      <Box
        data-selectable={selectable ? '' : undefined}
        sx={{
          ...look,
          fontSize,
          lineHeight,
          userSelect: selectable ? 'text' : 'none',
          '& [data-conversation-image] img': imageLimits,
          ...(preserveSoftBreaks && { '& p, & li:not(:has(p, ul, ol))': { whiteSpace: 'pre-line' }, '& p br': { display: 'none' } }),
        }}
      >
        {(streaming ? splitStreamingText(text) : [text]).map((piece, index) => (
          <Blocks key={index} text={piece} cacheKey={cacheKey} components={components} />
        ))}
      </Box>
      {foldKey && (
        <Button
          disabled={isUserScrolling}
          onClick={() => {
            // `folded` is the state before the click, so it is also the new expanded value: true
            // opens a folded message, false closes an open one.
            setMessageExpanded(foldKey, folded);
            redraw();
          }}
        >
          {folded ? '展开全部' : '收起全文'}
        </Button>
      )}
    </>
  );
});

/**
 * Pieces are keyed by their index, so while a text grows, an earlier piece with the same text
 * keeps its props and isn't parsed again.
 */
const Blocks = memo(function Blocks({ text, cacheKey, components }: { text: string; cacheKey?: string; components: Partial<Components> }) {
  return toJsxRuntime(documentTree(text, cacheKey), { Fragment, jsx, jsxs, components });
});

function renderers(projectRoot?: string, deviceId?: string, onPreview?: MarkdownMessageProps['onImageClick']): Partial<Components> {
  return {
    a: ({ href, children }: ComponentProps<'a'>) => (
      <MessageLink href={href} projectRoot={projectRoot} deviceId={deviceId}>
        {children}
      </MessageLink>
    ),
    // `OutsidePicture` gets the address as written, and the image inside it the restored one. An
    // image without an address draws nothing.
    img: ({ src, alt }: ComponentProps<'img'>) =>
      src ? (
        <OutsidePicture url={src} name={alt}>
          <ConversationImage url={restoreWindowsPath(src)} name={alt} projectRoot={projectRoot} deviceId={deviceId} onPreview={onPreview} />
        </OutsidePicture>
      ) : null,
    pre: MessageCodeBlock,
    table: (props: ComponentProps<'table'>) => (
      <Box sx={{ my: 1, overflowX: 'auto', ...sidewaysBar }}>
        <table {...props} />
      </Box>
    ),
  };
}

/** Any other address could run a script, or load a local page into a window of the application. */
const openableAddress = /^(https?:\/\/|mailto:|\/\/|\/(api|todo)\/)/i;

/**
 * The order of the checks matters: a path to a local file would fail the address test and end as
 * plain text, so file extensions are looked for first, in the address and in the name.
 */
function MessageLink({ href = '', children, ...place }: ComponentProps<'a'> & { projectRoot?: string; deviceId?: string }) {
  const address = restoreWindowsPath(href);
  const fileName = fileNameFromLink(address, children);
  if (address && [address, fileName].some(text => attachmentExtensionPattern.test(text)))
    return <FileAttachmentChip url={address} fileName={fileName} projectRoot={place.projectRoot} deviceId={place.deviceId} />;
  // The text stays readable but the address is dropped, as for a `javascript:` link. An address
  // such as `//host/page` passes and is given `https:` below, since it would otherwise take over
  // the scheme of the application's own page.
  if (!openableAddress.test(address)) return <span>{children}</span>;
  return (
    <Link href={address.replace(/^\/\//, 'https://')} target="_blank" rel="noopener noreferrer">
      {children}
    </Link>
  );
}

/**
 * The doubled `&&` outweighs the single-`&` margins, so the first and last blocks add no space at
 * the edges. `:not(* + *)` matches an element without a preceding sibling, that is, the first one.
 */
const look = {
  minWidth: 0,
  color: uiColors.text,
  overflowWrap: 'anywhere',
  '& p, & ul, & ol, & blockquote': { my: 1 },
  '& ul, & ol': { pl: 2.5 },
  '& li + li': { mt: 0.5 },
  '& li.task-list-item': { listStyle: 'none' },
  '& h1, & h2, & h3, & h4, & h5, & h6': { mt: 2, mb: 0.75, fontSize: 'inherit', fontWeight: 600 },
  '&& > :not(* + *)': { mt: 0 },
  '&& > :last-child': { mb: 0 },
  '& blockquote': { mx: 0, pl: 1.5, borderLeft: `3px solid ${brandColor.main}`, color: uiColors.muted },
  '& hr': { my: 1.5, border: 0, borderTop: `1px solid ${uiColors.border}` },
  '& code': { fontFamily: 'ui-monospace, Menlo, Consolas, monospace', fontSize: '0.92em' },
  '& :not(pre) > code': { px: 0.5, borderRadius: '4px', backgroundColor: designTokens.gray[100] },
  '& table': { width: 'max-content', minWidth: '100%', borderCollapse: 'collapse' },
  '& th, & td': { maxWidth: 420, px: 1, py: 0.5, border: `1px solid ${uiColors.border}`, textAlign: 'left' },
  '& th': { backgroundColor: uiColors.canvas },
  '& input[type=checkbox]': { accentColor: brandColor.main },
} as const;
