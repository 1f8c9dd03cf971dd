/*
 * Lists vehicles by page with a search for the plate, and lets the user add, edit and delete them.
 * The ledger and both saves use the key 'vehicles', which has to stay the same in all three
 * places. Clicking a command sets `editing`, which mounts the dialog; its form values are turned
 * into a payload and stored as a new or an existing vehicle.
 */
import { useState } from 'react';
import { type Vehicle, vehicleApi } from '../api';
import { Button, type Column, DataTable, FormDialog, ModulePage, readPage, SearchField, ToneChip, useLedger, useSave } from '../kit';
import { problemsOf, toForm, toPayload, type VehicleForm, vehicleFields, vehicleStates } from './vehicleForm';

const columns: Column<Vehicle>[] = [
  { title: '车牌号', dataIndex: 'plate' },
  { title: '状态', cell: vehicle => <ToneChip table={vehicleStates} code={vehicle.state} /> },
];

export function VehiclesPage() {
  // The first 'vehicles' is the ledger's key, the second the property of the answer that holds the
  // rows.
  const ledger = useLedger('vehicles', query => vehicleApi.list(query).then(answer => readPage(answer, 'vehicles')), { keyword: '' });
  const remove = useSave('vehicles', (vehicle: Vehicle) => vehicleApi.remove(vehicle.id), {
    success: '车辆已删除',
    failure: '删除车辆失败',
  });
  // Undefined means no dialog, 'new' an empty form, and a vehicle the form for that one. Closing
  // unmounts the dialog, so its input does not reach the next opening.
  const [editing, setEditing] = useState<Vehicle | 'new'>();
  return (
    <ModulePage
      title="车辆台账"
      actions={
        <Button variant="contained" onClick={() => setEditing('new')}>
          新增车辆
        </Button>
      }
    >
      <DataTable
        ledger={ledger}
        columns={columns}
        toolbar={<SearchField value={ledger.filters.keyword} onSearch={keyword => ledger.search({ keyword })} placeholder="搜索车牌号" />}
        commands={vehicle => [
          { label: '编辑', onClick: () => setEditing(vehicle) },
          { label: '删除', danger: true, ask: `确定删除“${vehicle.plate}”吗？`, onClick: () => remove.run(vehicle) },
        ]}
        empty={narrowed => ({ title: narrowed ? '没有符合条件的车辆' : '还没有车辆' })}
      />
      {editing && <VehicleDialog vehicle={editing === 'new' ? undefined : editing} onClose={() => setEditing(undefined)} />}
    </ModulePage>
  );
}

function VehicleDialog({ vehicle, onClose }: { vehicle?: Vehicle; onClose(): void }) {
  // The vehicle decides which request is made: without one, the form is created under the key that
  // `call.store` hands over; with one, its id goes to the update.
  const save = useSave(
    'vehicles',
    (form: VehicleForm, call) =>
      call.store(
        vehicle,
        key => vehicleApi.create(toPayload(form), key),
        ({ id }) => vehicleApi.update(id, toPayload(form)),
      ),
    { success: '车辆已保存', failure: '保存车辆失败' },
  );
  // A new vehicle has no stored record to compare with, so `stored` is undefined for it. For an
  // existing one, the fresh record passes through `toForm` just like `start`, which gives both the
  // same shape and the same empty values.
  return (
    <FormDialog
      title={vehicle ? '编辑车辆' : '新增车辆'}
      start={toForm(vehicle)}
      stored={vehicle && { read: () => vehicleApi.get(vehicle.id).then(toForm) }}
      fields={vehicleFields}
      problemsOf={problemsOf}
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}
