import Box from '@mui/material/Box';
import Chip from '@mui/material/Chip';
import Divider from '@mui/material/Divider';
import FormHelperText from '@mui/material/FormHelperText';
import IconButton from '@mui/material/IconButton';
import TextField from '@mui/material/TextField';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ClipboardEvent, type ComponentType, useCallback, useEffect, useRef, useState } from 'react';
import { useLatest } from '../data/useLatest';
import { BoldIcon, BulletListIcon, ItalicIcon, LinkIcon, NumberedListIcon, RedoIcon, UnderlineIcon, UndoIcon } from '../icons';
import { cleanTokens, radii, uiColors } from '../layout';
import { askText } from '../overlay/questions';
import { cleanHtml, toLinkAddress } from './cleanHtml';
import type { Choice, FieldProps } from './fields';

type Tool = [name: string, command: string, icon: ComponentType<{ fontSize?: 'small' }>];
const tools: Tool[][] = [
  [
    ['加粗', 'bold', BoldIcon],
    ['斜体', 'italic', ItalicIcon],
    ['下划线', 'underline', UnderlineIcon],
  ],
  [
    ['无序列表', 'insertUnorderedList', BulletListIcon],
    ['有序列表', 'insertOrderedList', NumberedListIcon],
  ],
  [['插入链接', 'createLink', LinkIcon]],
  [
    ['撤销', 'undo', UndoIcon],
    ['重做', 'redo', RedoIcon],
  ],
];
const blocks = [
  ['p', '正文'],
  ['h2', '标题 1'],
  ['h3', '标题 2'],
];

/** Formatted text, as HTML of a few plain tags. `variables` are inserted as `{{value}}`. */
export function RichTextField({
  value,
  onChange,
  label,
  name,
  required,
  disabled = false,
  error,
  helperText,
  placeholder,
  blockFormats = false,
  variables = [],
  minHeight = 300,
  ...rest
}: FieldProps<string> & { blockFormats?: boolean; variables?: Choice[]; minHeight?: number }) {
  const editor = useRef<HTMLDivElement>(null);
  const selection = useRef<Range>(undefined);
  const shown = useRef<string>(undefined);
  const latest = useLatest({ onChange });
  const [empty, setEmpty] = useState(!value);

  // The editor keeps its own content while typing; only a value from elsewhere replaces it.
  useEffect(() => {
    if (!editor.current || value === shown.current) return;
    editor.current.innerHTML = cleanHtml(value ?? '');
    shown.current = value;
    setEmpty(!editor.current.textContent?.trim());
  }, [value]);

  const report = useCallback(() => {
    if (!editor.current) return;
    const html = cleanHtml(editor.current.innerHTML);
    setEmpty(!editor.current.textContent?.trim() && !editor.current.querySelector('li'));
    if (html === shown.current) return;
    shown.current = html;
    latest.current.onChange(html);
  }, [latest]);

  const remember = useCallback(() => {
    const current = getSelection();
    if (current?.rangeCount && editor.current?.contains(current.getRangeAt(0).commonAncestorContainer))
      selection.current = current.getRangeAt(0).cloneRange();
  }, []);

  /** Puts the focus and the remembered selection back; without one, the end of the text. */
  function restore(): Range {
    const range = selection.current ?? document.createRange();
    if (!selection.current) {
      range.selectNodeContents(editor.current!);
      range.collapse(false);
    }
    editor.current!.focus();
    const current = getSelection();
    current?.removeAllRanges();
    current?.addRange(range);
    return range;
  }

  function run(command: string, argument?: string) {
    if (disabled) return;
    restore();
    document.execCommand(command, false, argument);
    remember();
    report();
  }

  async function link() {
    let address: string | undefined;
    const typed = await askText({ title: '插入链接', message: '', label: '请输入链接地址', confirmText: '插入' }, async text => {
      address = toLinkAddress(text);
      if (!address) throw new Error('请输入网页或邮箱地址');
    });
    if (!typed || !address) return;
    // The question gives the focus back when it has gone.
    const target = address;
    setTimeout(() => {
      if (restore().collapsed) run('insertHTML', `<a href="${target.replaceAll('"', '%22')}">${escapeHtml(typed)}</a>`);
      else run('createLink', target);
    });
  }

  function paste(event: ClipboardEvent) {
    const html = event.clipboardData.getData('text/html');
    if (!html) return;
    event.preventDefault();
    document.execCommand('insertHTML', false, cleanHtml(html));
  }

  return (
    <Box {...rest}>
      {label && (
        <Typography component="div" sx={{ fontWeight: 600, mb: 0.75 }}>
          {label}
          {required && ' *'}
        </Typography>
      )}
      {variables.length > 0 && (
        <Box role="group" aria-label="插入变量" sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 0.75, mb: 1 }}>
          <Typography variant="caption" color="textSecondary">
            插入变量
          </Typography>
          {variables.map(variable => (
            <Chip
              key={variable.value}
              variant="outlined"
              label={variable.label}
              onMouseDown={event => event.preventDefault()}
              onClick={() => run('insertText', `{{${variable.value}}}`)}
            />
          ))}
        </Box>
      )}
      <Box
        sx={{
          border: `1px solid ${error ? 'var(--mui-palette-error-main, #B91C1C)' : cleanTokens.color.border}`,
          borderRadius: `${radii.control}px`,
          backgroundColor: cleanTokens.color.surface,
          '&:focus-within': { borderColor: error ? undefined : cleanTokens.color.focus },
        }}
      >
        <Box
          role="toolbar"
          aria-label="格式"
          sx={{
            display: 'flex',
            flexWrap: 'wrap',
            alignItems: 'center',
            gap: 0.25,
            px: 0.75,
            py: 0.5,
            borderBottom: `1px solid ${cleanTokens.color.border}`,
          }}
        >
          {blockFormats && (
            <>
              <TextField
                select
                variant="standard"
                defaultValue="p"
                onChange={event => run('formatBlock', event.target.value)}
                slotProps={{ select: { native: true, disableUnderline: true }, htmlInput: { 'aria-label': '段落格式' } }}
                sx={{ mx: 0.75, width: 84 }}
              >
                {blocks.map(([tag, text]) => (
                  <option key={tag} value={tag}>
                    {text}
                  </option>
                ))}
              </TextField>
              <Separator />
            </>
          )}
          {tools.map((group, index) => (
            <Box key={group[0][1]} sx={{ display: 'flex', alignItems: 'center', gap: 0.25 }}>
              {index > 0 && <Separator />}
              {group.map(([text, command, Icon]) => (
                <Tooltip key={command} title={text} describeChild>
                  <IconButton
                    size="small"
                    aria-label={text}
                    disabled={disabled}
                    onMouseDown={event => event.preventDefault()}
                    onClick={() => (command === 'createLink' ? void link() : run(command))}
                  >
                    <Icon fontSize="small" />
                  </IconButton>
                </Tooltip>
              ))}
            </Box>
          ))}
        </Box>
        <Box
          ref={editor}
          role="textbox"
          aria-multiline
          aria-label={`${label ?? name ?? '正文'}编辑器`}
          aria-required={required}
          aria-invalid={error}
          contentEditable={!disabled}
          suppressContentEditableWarning
          tabIndex={0}
          data-placeholder={empty ? placeholder : undefined}
          onInput={() => {
            remember();
            report();
          }}
          onPaste={paste}
          onMouseUp={remember}
          onKeyUp={remember}
          onFocus={remember}
          sx={{
            position: 'relative',
            minHeight,
            px: 1.75,
            py: 1.25,
            outline: 'none',
            overflowWrap: 'anywhere',
            opacity: disabled ? 0.6 : 1,
            '& a': { color: 'primary.main' },
            '& p': { my: 0.75 },
            '&[data-placeholder]::before': {
              content: 'attr(data-placeholder)',
              position: 'absolute',
              color: uiColors.subtle,
              pointerEvents: 'none',
            },
          }}
        />
      </Box>
      {helperText && <FormHelperText error={error}>{helperText}</FormHelperText>}
    </Box>
  );
}

const Separator = () => <Divider orientation="vertical" flexItem sx={{ mx: 0.5, my: 0.5 }} />;
const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
