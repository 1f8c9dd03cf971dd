/*
 * Lets a short list be reordered by dragging or by keyboard, and shows a table of import errors
 * below it. The order lives in `keys` alone; the names are looked up by key, so a move never
 * touches them.
 */
import { useState } from 'react';
import { Box, type DropPlace, moveKey, PageContainer, PageHeader, RowErrorTable, useDragReorder } from '..';

/**
 * The property order is the starting order of the list. This holds for keys like these, while
 * integer-like keys would be sorted to the front.
 */
const names: Record<string, string> = { chat: '对话', library: '资料库', browser: '浏览器自动化', apps: 'AI 应用', code: '编程工作区' };

export default function Reorder() {
  const [keys, setKeys] = useState(Object.keys(names));
  const drag = useDragReorder({
    type: 'application/x-sample',
    halves: true,
    // Works from the latest order through the updater, so quick moves in succession build on one
    // another.
    onDrop: (dragged, target, place: DropPlace) => setKeys(old => moveKey(old, dragged, target, place)),
  });
  return (
    <PageContainer sx={{ gap: 2 }}>
      <PageHeader title="排序和逐行错误" description="拖动把手，或在把手上按 Alt 加方向键" />
      <Box sx={{ width: 320 }}>
        {keys.map(key => (
          <Box
            key={key}
            {...drag.item(key)}
            sx={{
              display: 'flex',
              gap: 1,
              p: 1.25,
              mb: 1,
              border: '1px solid var(--qwui-border)',
              borderRadius: 1,
              backgroundColor: 'background.paper',
              opacity: drag.dragged === key ? 0.46 : 1,
              boxShadow: drag.mark?.key === key ? `0 ${drag.mark.place === 'before' ? -2 : 2}px 0 var(--qwui-action)` : undefined,
            }}
          >
            <Box component="span" {...drag.handle(key)} aria-label={`拖动${names[key]}排序`} sx={{ cursor: 'grab', px: 0.5 }}>
              ⠿
            </Box>
            {names[key]}
          </Box>
        ))}
      </Box>
      <RowErrorTable
        fileName="假期余额导入错误.csv"
        errors={[
          { row: 3, field: '员工', message: '没有工号为“QL0999”的员工，请检查是否已离职或工号填写有误' },
          { row: 8, message: '这一行没有内容' },
        ]}
      />
    </PageContainer>
  );
}
