// An order form made of library components. Its list and menu open on mouse down, over a backdrop, at the end of the body.
import { Button, Dialog, DialogActions, DialogContent, Menu, MenuItem, Select, TextField } from '@mui/material';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';

/**
 * Keeps the state of the whole form and reports finished actions in the output element. Saving 采购
 * for the customer 甲 and then copying leaves the text 采购/甲;复制; there.
 */
function Order() {
  const [kind, setKind] = useState('采购');
  const [name, setName] = useState('');
  const [isAsking, setAsking] = useState(false);
  // The clicked button is both the menu's anchor and its open flag; null means closed.
  const [menu, setMenu] = useState<Element | null>(null);
  const [done, setDone] = useState('');
  // Appends to the latest value rather than to the one of this render, so earlier entries stay.
  const note = (what: string) => setDone(before => `${before}${what};`);
  return (
    <>
      <Select value={kind} onChange={event => setKind(event.target.value)}>
        <MenuItem value="采购">采购</MenuItem>
        <MenuItem value="销售">销售</MenuItem>
      </Select>
      <Button onClick={() => setAsking(true)}>新建</Button>
      <Button onClick={event => setMenu(event.currentTarget)}>更多</Button>
      <Dialog open={isAsking}>
        <DialogContent>
          <TextField label="客户" value={name} onChange={event => setName(event.target.value)} />
        </DialogContent>
        <DialogActions>
          <Button
            onClick={() => {
              // Kind and name are not reset here, so the dialog opens with the last name the next
              // time.
              note(`${kind}/${name}`);
              setAsking(false);
            }}
          >
            保存
          </Button>
        </DialogActions>
      </Dialog>
      <Menu open={menu !== null} anchorEl={menu}>
        <MenuItem
          onClick={() => {
            note('复制');
            setMenu(null);
          }}
        >
          复制上一单
        </MenuItem>
      </Menu>
      <output>{done}</output>
    </>
  );
}

createRoot(document.body.appendChild(document.createElement('main'))).render(<Order />);
