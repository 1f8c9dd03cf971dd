/*
 * Converts a vehicle to form values and back to a payload, and defines the form's fields and
 * checks.
 */
import type { Vehicle } from '../api';
import { codeTable, type FieldDefinition, type Problems } from '../kit';
export const vehicleStates = codeTable({ free: ['空闲', 'success'], out: ['使用中', 'attention'] });
/**
 * Form fields hold no null: a missing date becomes '', and a new vehicle starts as `free`.
 */
export const toForm = (vehicle?: Vehicle) => ({
  plate: vehicle?.plate ?? '',
  bought: vehicle?.bought ?? '',
  state: vehicle?.state ?? 'free',
});
/**
 * Undoes the form's empty date, '' becoming null, and strips outer spaces from the plate.
 */
export const toPayload = (form: VehicleForm) => ({ ...form, plate: form.plate.trim(), bought: form.bought || null });
export type VehicleForm = ReturnType<typeof toForm>;
export const vehicleFields: FieldDefinition<VehicleForm>[] = [
  { key: 'plate', label: '车牌号', required: '请填写车牌号' },
  { key: 'bought', label: '购入日期', type: 'date' },
  { key: 'state', label: '状态', type: 'select', options: vehicleStates.options },
];
/**
 * An entry is `false` when its rule is met; the date is required only for a vehicle in use.
 */
export const problemsOf = (form: VehicleForm): Problems<VehicleForm> => [
  form.state === 'out' && !form.bought && ['bought', '使用中的车辆需要购入日期'],
];
