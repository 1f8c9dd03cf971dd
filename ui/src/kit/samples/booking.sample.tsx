/*
 * Plays through two people booking against the same record, with an in-memory tank and a simulated
 * colleague. Opening the dialog passes it the record as seen then; useBooking gets that record, a
 * way to read the current one and the figure to compare.
 */
import { useState } from 'react';
import { Button, type FieldDefinition, FormDialog, PageContainer, PageHeader, useBooking } from '..';

interface Tank {
  litres: number;
}
const size = 60;
/**
 * Replaced by a new object on each change and not mutated, so the record a dialog was opened with
 * keeps its figure.
 */
let stored: Tank = { litres: 20 };
/** A colleague refuels the car too, right after its dialog was opened. */
let colleague = 0;

const tankApi = {
  async get() {
    // Only the second read after the counter's reset adds fuel: 20 litres become 30.
    if (colleague++ === 1) stored = { litres: stored.litres + 10 };
    return stored;
  },
  async refuel({ litres }: Refuelling) {
    stored = { litres: stored.litres + (litres ?? 0) };
    return stored;
  },
};

interface Refuelling {
  litres: number | null;
}
const fields: FieldDefinition<Refuelling>[] = [{ key: 'litres', label: '加油量（升）', type: 'number', required: true }];

function RefuelDialog({ opened, onClose }: { opened: Tank; onClose(): void }) {
  const refuel = useBooking('tanks', {
    opened,
    read: tankApi.get,
    // Litres is the figure that matters here: 20 at opening against 30 after the colleague's
    // booking.
    figures: ({ litres }) => litres,
    send: (form: Refuelling) => tankApi.refuel(form),
    success: '加油已登记',
  });
  // Taken from the booking's record and not from opened: 60 − 20 proposes 40, and with a record of
  // 30 it proposes 30.
  const missing = size - refuel.record.litres;
  return (
    <FormDialog
      title="登记加油"
      subtitle={`还可加 ${missing} 升`}
      width="small"
      start={{ litres: missing }}
      fields={fields}
      onSubmit={refuel}
      onClose={onClose}
    />
  );
}

/** The first press is refused, since a colleague has booked meanwhile; the dialog then proposes what is left. */
export default function Bookings() {
  const [opened, open] = useState<Tank>();
  return (
    <PageContainer>
      <PageHeader title="两个人登记同一笔" description="同事刚刚也加了油：确认前会先核对" />
      <Button
        variant="outlined"
        onClick={() => {
          colleague = 0;
          open(stored);
        }}
      >
        登记加油
      </Button>
      {opened && <RefuelDialog opened={opened} onClose={() => open(undefined)} />}
    </PageContainer>
  );
}
