// The samples' fake server: in-memory records, delayed responses and realistic error messages. `?api=slow`, `?api=down` and `?api=empty`
// show the screens under those conditions.

import type { RequestKey } from '../../api';

export { contactApi } from './contacts/contactApi';

export interface Vehicle {
  id: string;
  plate: string;
  /**
   * Null means that no purchase date is known.
   */
  bought: string | null;
  state: string;
}

const weather = new URLSearchParams(location.search).get('api');
/**
 * The value is made after the delay, inside the promise, so it reflects the records at that moment
 * and a refusal becomes a rejection. The clone keeps callers from changing the stored records.
 */
const answer = async <Value>(make: () => Value): Promise<Value> => {
  await new Promise(resolve => setTimeout(resolve, weather === 'slow' ? 2_000 : 60));
  if (weather === 'down') throw new TypeError('Failed to fetch');
  return structuredClone(make());
};
/**
 * Typed never, so it can stand after ?? without widening the result type.
 */
const refuse = (sentence: string, status: number): never => {
  throw Object.assign(new Error(sentence), { status });
};

const provinces = ['沪A', '沪B', '苏E', '浙F', '京N'];
/**
 * Index 1 gives id v2, plate 沪B·DTR1 (17919 in base 36 is DTR), date 2019-02-11 and state 'out'.
 */
let vehicles: Vehicle[] = Array.from({ length: weather === 'empty' ? 0 : 47 }, (_, index) => ({
  id: `v${index + 1}`,
  plate: `${provinces[index % provinces.length]}·${(10_000 + index * 7_919).toString(36).toUpperCase().slice(-4)}${index % 10}`,
  bought: index % 4 === 0 ? null : `20${18 + (index % 7)}-0${1 + (index % 9)}-1${index % 10}`,
  state: index % 4 === 1 ? 'out' : 'free',
}));
let lastId = vehicles.length;
/**
 * Remembers what each request key created, so that a repeated request adds nothing.
 */
const madeByKey = new Map<RequestKey, Vehicle>();

export const vehicleApi = {
  list: ({ keyword, page, pageSize }: { keyword: string; page: number; pageSize: number }) =>
    answer(() => {
      // Pages count from 1: page 2 of size 20 is slice(20, 40). The total counts all matches
      // before paging.
      const found = vehicles.filter(vehicle => vehicle.plate.includes(keyword));
      return { vehicles: found.slice((page - 1) * pageSize, page * pageSize), total: found.length };
    }),
  get: (id: string) => answer(() => vehicles.find(vehicle => vehicle.id === id) ?? refuse('车辆已被删除', 404)),
  create: (vehicle: Omit<Vehicle, 'id'>, key: RequestKey) =>
    answer(() => {
      // Must come before the plate check, or a repeated request would be refused because of its
      // own vehicle.
      const made = madeByKey.get(key);
      if (made) return made;
      if (vehicles.some(({ plate }) => plate === vehicle.plate)) refuse(`车牌号“${vehicle.plate}”已存在`, 409);
      const created = { ...vehicle, id: `v${++lastId}` };
      vehicles = [created, ...vehicles];
      madeByKey.set(key, created);
      return created;
    }),
  update: (id: string, change: Omit<Vehicle, 'id'>) =>
    answer(() => {
      // The vehicle's own id is left out, so saving it with an unchanged plate is no conflict.
      if (vehicles.some(vehicle => vehicle.plate === change.plate && vehicle.id !== id)) refuse(`车牌号“${change.plate}”已存在`, 409);
      vehicles = vehicles.map(vehicle => (vehicle.id === id ? { ...change, id } : vehicle));
      return { ...change, id };
    }),
  remove: (id: string) =>
    answer(() => {
      vehicles = vehicles.filter(vehicle => vehicle.id !== id);
      return {};
    }),
};
