/*
 * Lays out an editor for formatted text: variable chips, a toolbar and an editable box.
 * `useRichEditor` does the editing; it takes the value and gives back the box's props, the current
 * block's tag and the functions `run` and `link`. Chips and toolbar change the text only through
 * these two, and the result goes out through `onChange`. Pressing a chip or a tool button must not
 * take the focus from the box, as the command applies to the caret or selection there.
 */
import Box from '@mui/material/Box';
import Chip from '@mui/material/Chip';
import Divider from '@mui/material/Divider';
import FormHelperText from '@mui/material/FormHelperText';
import IconButton from '@mui/material/IconButton';
import TextField from '@mui/material/TextField';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ComponentType } from 'react';
import { BoldIcon, BulletListIcon, ItalicIcon, LinkIcon, NumberedListIcon, RedoIcon, UnderlineIcon, UndoIcon } from '../icons';
import { cleanTokens, radii, uiColors } from '../layout';
import type { Choice, FieldProps } from './fields';
import { useRichEditor } from './useRichEditor';

/**
 * The name is the tooltip and the accessible label; the command is what `run` receives.
 */
type Tool = [name: string, command: string, icon: ComponentType<{ fontSize?: 'small' }>];
/**
 * Each inner list is a group, with a separator before all but the first. The first command of a
 * group serves as its React key, so a group can't be empty and must start with a command of its
 * own.
 */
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
/**
 * Stored tags are one level lower than the shown names: 标题 1 is `h2` and 标题 2 is `h3`. The toolbar
 * shows a block that isn't listed, such as `li`, as 正文.
 */
const blocks = [
  ['p', '正文'],
  ['h2', '标题 1'],
  ['h3', '标题 2'],
];

/** The shown format of a paragraph. A pasted heading of the highest level has none, so that each format can be chosen for it. */
const formatOf = (block: string) => (block === 'h1' || blocks.some(([tag]) => tag === block) ? block : 'p');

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
  // `value` goes to the hook alone; the box below gets no React children, so that rendering
  // doesn't overwrite what the user edits in it. This is also why React's warning about editable
  // content is suppressed there.
  const { editorProps, empty, block, run, link } = useRichEditor(value, onChange, disabled);
  return (
    <Box {...rest}>
      {label && (
        <Typography component="div" sx={{ fontWeight: 600, mb: 0.75 }}>
          {label}
          {required && ' *'}
        </Typography>
      )}
      {variables.length > 0 && <VariableChips variables={variables} onInsert={text => run('insertText', text)} />}
      <Box
        sx={{
          border: '1px solid',
          borderColor: error ? 'error.main' : 'divider',
          borderRadius: `${radii.control}px`,
          backgroundColor: cleanTokens.color.surface,
          '&:focus-within': { borderColor: error ? undefined : cleanTokens.color.focus },
        }}
      >
        <FormatToolbar block={blockFormats ? block : undefined} disabled={disabled} run={run} onLink={() => void link()} />
        <Box
          {...editorProps}
          role="textbox"
          aria-multiline
          aria-label={`${label ?? name ?? '正文'}编辑器`}
          aria-required={required}
          aria-invalid={error}
          contentEditable={!disabled}
          suppressContentEditableWarning
          tabIndex={0}
          data-placeholder={empty ? placeholder : undefined}
          sx={{ ...editorLook, minHeight, opacity: disabled ? 0.6 : 1 }}
        />
      </Box>
      {helperText && <FormHelperText error={error}>{helperText}</FormHelperText>}
    </Box>
  );
}

/**
 * A variable with the value `name` is inserted as the text `{{name}}`. Preventing the default of
 * the mouse press keeps focus and selection in the editor; the click still arrives.
 */
function VariableChips({ variables, onInsert }: { variables: Choice[]; onInsert(text: string): void }) {
  return (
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
          onClick={() => onInsert(`{{${variable.value}}}`)}
        />
      ))}
    </Box>
  );
}

interface FormatToolbarProps {
  /** The tag of the current paragraph; without it, paragraph formats aren't offered. */
  block?: string;
  disabled: boolean;
  /**
   * `argument` is the text for `insertText` or the tag for `formatBlock`; the tool buttons pass
   * none.
   */
  run(command: string, argument?: string): void;
  /**
   * Takes the place of `run` for `createLink`, which needs an address first.
   */
  onLink(): void;
}

/**
 * Unlike the buttons, the native select has to take the focus to open, so `run('formatBlock', …)`
 * is called while the focus is outside the editor. The hidden `h1` option gives the select a
 * matching value for such a heading; without it the select couldn't show that none of the offered
 * formats applies.
 */
function FormatToolbar({ block, disabled, run, onLink }: FormatToolbarProps) {
  return (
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
      {block !== undefined && (
        <>
          <TextField
            select
            variant="standard"
            value={formatOf(block)}
            onChange={event => run('formatBlock', event.target.value)}
            slotProps={{ select: { native: true, disableUnderline: true }, htmlInput: { 'aria-label': '段落格式' } }}
            sx={{ mx: 0.75, width: 84 }}
          >
            <option value="h1" hidden />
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
                onClick={() => (command === 'createLink' ? onLink() : run(command))}
              >
                <Icon fontSize="small" />
              </IconButton>
            </Tooltip>
          ))}
        </Box>
      ))}
    </Box>
  );
}

/**
 * The placeholder is drawn by CSS, so it never becomes part of the edited HTML. It shows only
 * while the box has the `data-placeholder` attribute, which is left out once there is content. It
 * is positioned against the box, hence `relative`, and lets clicks through to the text area.
 */
const editorLook = {
  position: 'relative',
  px: 1.75,
  py: 1.25,
  outline: 'none',
  overflowWrap: 'anywhere',
  '& a': { color: 'primary.main' },
  '& p': { my: 0.75 },
  '&[data-placeholder]::before': {
    content: 'attr(data-placeholder)',
    position: 'absolute',
    color: uiColors.subtle,
    pointerEvents: 'none',
  },
} as const;

/**
 * `flexItem` gives the vertical line its height in a flex row; without it the line can collapse.
 */
const Separator = () => <Divider orientation="vertical" flexItem sx={{ mx: 0.5, my: 0.5 }} />;
