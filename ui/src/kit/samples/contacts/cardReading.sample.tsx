/*
 * Shows the same card reading dialog above a plain list, with the rows rendered by hand instead of
 * by a data table. The ledger provides the rows, and an empty state takes the place of the list
 * when there are none.
 */
import { useState } from 'react';
import { AiEntryCard, EmptyState, List, ListItemText, PersonnelContent, PersonnelPage, PersonnelPageHeader, useLedger } from '../..';
import { CardReadingDialog } from './CardReadingDialog';
import { contactApi } from './contactApi';

export default function Contacts() {
  // The service answers with 'contacts' while the ledger takes 'items', so the answer is reshaped
  // here; the total is dropped.
  const ledger = useLedger('contacts', () => contactApi.list().then(answer => ({ items: answer.contacts })), {});
  const [reading, setReading] = useState(false);
  return (
    <PersonnelPage>
      <PersonnelPageHeader title="通讯录" />
      <PersonnelContent>
        <AiEntryCard
          area="contacts"
          title="AI 识别名片"
          text="拍下名片，姓名、公司和电话自动填好"
          button="上传名片"
          onOpen={() => setReading(true)}
        />
        {ledger.rows.length ? (
          <List>
            {ledger.rows.map(contact => (
              <ListItemText key={contact.id} primary={contact.name} secondary={contact.company} />
            ))}
          </List>
        ) : (
          <EmptyState title="还没有联系人" />
        )}
      </PersonnelContent>
      {reading && <CardReadingDialog onClose={() => setReading(false)} />}
    </PersonnelPage>
  );
}
