/*
 * Shows what happens to a form when the record it edits has changed elsewhere. The page holds the
 * record in state and gives it to the dialog as `start`, while `read` plays the server and answers
 * by how often it was asked since the opening. A submitted form replaces the record, so the next
 * opening begins with it.
 */
import { useRef, useState } from 'react';
import { Button, type FieldDefinition, FormDialog, PageContainer, PageHeader, Typography } from '..';

const fields: FieldDefinition<typeof first>[] = [
  { key: 'title', label: '任务标题', required: true },
  { key: 'description', label: '任务说明', type: 'long' },
];
const first = { title: '整理春茶样品', description: '按产区贴好标签' };

/** A colleague changes the description after every opening, so that saving another description asks which one counts. */
export default function SharedRecord() {
  const [task, setTask] = useState(first);
  const [open, setOpen] = useState(false);
  const reads = useRef(0);
  // The old count decides: 0 is falsy, so the first read returns the task unchanged, and later
  // ones return it with an addition to the description.
  const read = async () => (reads.current++ ? { ...task, description: `${task.description}，周五前寄给客户` } : task);
  return (
    <PageContainer>
      <PageHeader title="两个人同时编辑" description="打开后修改任务说明并保存：同事也改过它" />
      <Button
        variant="outlined"
        onClick={() => {
          // Without the reset, the first read of a second opening would already contain the
          // addition, and later reads would not differ from it.
          reads.current = 0;
          setOpen(true);
        }}
      >
        编辑任务
      </Button>
      <Typography sx={{ mt: 2, whiteSpace: 'pre-wrap' }}>
        {task.title}：{task.description}
      </Typography>
      {open && (
        <FormDialog
          title="编辑任务"
          start={task}
          stored={{ read }}
          fields={fields}
          columns={1}
          onSubmit={async form => {
            setTask(form);
            return { ok: true, value: form };
          }}
          onClose={() => setOpen(false)}
        />
      )}
    </PageContainer>
  );
}
