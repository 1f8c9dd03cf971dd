import Box from '@mui/material/Box';
import Link from '@mui/material/Link';
import { toJsxRuntime } from 'hast-util-to-jsx-runtime';
import { type ComponentProps, memo } from 'react';
import { Fragment, jsx, jsxs } from 'react/jsx-runtime';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import remarkRehype from 'remark-rehype';
import { unified } from 'unified';
import { outsideLink } from '../format/links';
import { brandColor, cleanTokens, fontSizes, uiColors } from '../layout';

export interface MarkdownMessageProps {
  content: string;
  fontSize?: number;
  lineHeight?: number;
}

// HTML inside the text is left out, so nothing of it can become part of the page.
const processor = unified().use(remarkParse).use(remarkGfm).use(remarkRehype);

const components = {
  a: ({ href, children }: ComponentProps<'a'>) => {
    const link = outsideLink(href);
    return link ? <Link {...link}>{children}</Link> : <span>{children}</span>;
  },
  // An image would be fetched from an address that only the text chose.
  img: ({ alt }: ComponentProps<'img'>) => <span>{alt}</span>,
  table: (props: ComponentProps<'table'>) => (
    <Box sx={{ overflowX: 'auto' }}>
      <table {...props} />
    </Box>
  ),
};

/** A text with Markdown markup, such as an answer of the AI. Headings are as large as the text around them. */
export const MarkdownMessage = memo(function MarkdownMessage({
  content,
  fontSize = fontSizes.body,
  lineHeight = fontSize <= 12.5 ? 1.65 : 1.85,
}: MarkdownMessageProps) {
  const tree = processor.runSync(processor.parse(content.trim()));
  return (
    <Box data-selectable="" sx={{ ...look, fontSize, lineHeight }}>
      {toJsxRuntime(tree, { Fragment, jsx, jsxs, components })}
    </Box>
  );
});

const look = {
  color: uiColors.text,
  overflowWrap: 'anywhere',
  userSelect: 'text',
  '& > :first-of-type': { mt: 0 },
  '& > :last-child': { mb: 0 },
  '& p, & ul, & ol, & blockquote, & pre': { my: 1 },
  '& ul, & ol': { pl: 2.5 },
  '& li + li': { mt: 0.5 },
  '& h1, & h2, & h3, & h4, & h5, & h6': { mt: 2, mb: 0.75, fontSize: 'inherit', fontWeight: 600 },
  '& blockquote': { mx: 0, pl: 1.5, borderLeft: `3px solid ${brandColor.main}`, color: uiColors.muted },
  '& code': { px: 0.5, borderRadius: '4px', fontFamily: 'monospace', backgroundColor: uiColors.canvas },
  '& pre': { p: 1.5, overflowX: 'auto', borderRadius: '6px', backgroundColor: uiColors.canvas },
  '& table': { minWidth: '100%', borderCollapse: 'collapse' },
  '& th, & td': { px: 1, py: 0.5, border: `1px solid ${cleanTokens.color.border}`, textAlign: 'left' },
  '& input[type=checkbox]': { accentColor: brandColor.main },
} as const;
