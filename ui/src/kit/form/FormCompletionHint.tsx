import Typography from '@mui/material/Typography';

/** Lists the fields that a form still lacks; renders nothing when it is complete. */
export function FormCompletionHint({ issues }: { issues: string[] }) {
  if (!issues.length) return null;
  return (
    <Typography data-form-completion-hint variant="body2" color="textSecondary">
      还需要补齐：{issues.join('、')}
    </Typography>
  );
}
