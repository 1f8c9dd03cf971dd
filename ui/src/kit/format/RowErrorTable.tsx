/*
 * Shows row errors in a scrolling table and, on request, saves them as CSV. Both outputs read the
 * same array and print 整行 for an error without a field. The save runs through `useSave`, whose
 * busy flag disables the button meanwhile.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Table from '@mui/material/Table';
import TableBody from '@mui/material/TableBody';
import TableCell from '@mui/material/TableCell';
import TableContainer from '@mui/material/TableContainer';
import TableHead from '@mui/material/TableHead';
import TableRow from '@mui/material/TableRow';
import { useSave } from '../data/useSave';
import { saveContentAsFile } from '../files/saveContentAsFile';
import { DownloadIcon } from '../icons';
import { cleanTokens, radii } from '../layout';

interface RowError {
  row: number;
  /**
   * Absent and empty mean the same: the error concerns the whole row.
   */
  field?: string;
  message: string;
}

/**
 * Doubled inner quotes and the outer pair keep commas, quotes and line breaks within one cell:
 * a"b,c becomes "a""b,c".
 */
const quoted = (text: string) => `"${text.replaceAll('"', '""')}"`;

/** The errors as a sheet that spreadsheet programs open in Chinese. */
export const rowErrorsAsCsv = (errors: RowError[]): string =>
  `\uFEFF${['行号,字段,错误原因', ...errors.map(({ row, field, message }) => [row, quoted(field || '整行'), quoted(message)].join(','))].join('\n')}`;

/** The rows of an uploaded sheet that the server rejected; with a file name the list can be saved. */
export function RowErrorTable({
  errors,
  fileName,
  reasonTitle = '错误原因',
  maxHeight = 320,
}: {
  errors: RowError[];
  /**
   * Also decides whether the button appears: without a name, or with an empty one, there is no
   * download.
   */
  fileName?: string;
  reasonTitle?: string;
  /**
   * `sx` takes a number above 1 as pixels; a longer list scrolls under the sticky header.
   */
  maxHeight?: number;
}) {
  // The CSV is built inside the callback, so rendering a long list does not pay for it.
  const save = useSave(
    [],
    (name: string) => saveContentAsFile(new Blob([rowErrorsAsCsv(errors)], { type: 'text/csv;charset=utf-8' }), name),
    { failure: '下载失败，请重试' },
  );
  // This return must stay below `useSave`, because React needs the same hooks in each render, also
  // when the list is empty.
  if (!errors.length) return null;
  return (
    <Box>
      {fileName && (
        <Box sx={{ display: 'flex', justifyContent: 'flex-end', mb: 1 }}>
          <Button variant="outlined" startIcon={<DownloadIcon />} disabled={save.busy} onClick={() => save.run(fileName)}>
            下载错误明细
          </Button>
        </Box>
      )}
      <TableContainer
        tabIndex={0}
        role="region"
        aria-label="错误明细"
        sx={{ maxHeight, border: `1px solid ${cleanTokens.color.border}`, borderRadius: `${radii.panel}px` }}
      >
        <Table stickyHeader size="small">
          <TableHead>
            <TableRow>
              <TableCell sx={{ width: 72 }}>行号</TableCell>
              <TableCell sx={{ width: 140 }}>字段</TableCell>
              <TableCell>{reasonTitle}</TableCell>
            </TableRow>
          </TableHead>
          <TableBody>
            {errors.map(({ row, field, message }, index) => (
              <TableRow key={index}>
                <TableCell>{row}</TableCell>
                <TableCell sx={{ overflowWrap: 'anywhere' }}>{field || '整行'}</TableCell>
                <TableCell sx={{ color: 'error.main', overflowWrap: 'anywhere' }}>{message}</TableCell>
              </TableRow>
            ))}
          </TableBody>
        </Table>
      </TableContainer>
    </Box>
  );
}
