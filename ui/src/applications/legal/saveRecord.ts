/*
 * Completes, saves and rereads the three kinds of legal records. Callers pass a whole record with
 * its version to a save function, which creates or updates depending on the stored row; the read
 * functions fetch the current state of a row.
 */
import type { LegalContract, LegalIntellectualProperty, LegalLitigation } from '../../../../common/api/legal';
import { enterpriseApi, type RequestKey } from '../../api';
import { findInList, readPage, type SaveCall } from '../../kit';

/** A record as updates send it: with every field, whether a form shows it or not. */
export function wholeOf<Fields extends object>(blank: Fields, stored: Partial<Fields> & { version?: number }) {
  // Zero and false count as values; undefined, null and empty text give way to the blank default.
  // Names that the blank record lacks are dropped.
  const isKnown = ([name, value]: [string, unknown]) => name in blank && value !== undefined && value !== null && value !== '';
  const known = Object.fromEntries(Object.entries(stored).filter(isKnown)) as Partial<Fields>;
  // The version is taken from the stored record directly, so the filter cannot drop it. It is
  // undefined for a new record.
  return { ...blank, ...known, version: stored.version };
}

/**
 * Binds one pair of API calls into a save function. `call.store` picks between them; creating uses
 * the key it hands over, updating the call's own `requestKey`.
 */
const savingWith =
  <Row extends { id: string }>(
    create: (fields: Partial<Row>, key: RequestKey) => Promise<{ record: Row }>,
    update: (id: string, fields: Partial<Row>, key: RequestKey) => Promise<{ record: Row }>,
  ) =>
  (fields: Partial<Row>, call: SaveCall, stored?: Row): Promise<Row> =>
    call.store(
      stored,
      async key => (await create(fields, key)).record,
      async ({ id }) => (await update(id, fields, call.requestKey)).record,
    );

export const saveContract = savingWith<LegalContract>(
  (fields, key) => enterpriseApi.createLegalContract(fields, key),
  (id, fields, key) => enterpriseApi.updateLegalContract(id, fields, key),
);
export const saveProperty = savingWith<LegalIntellectualProperty>(
  (fields, key) => enterpriseApi.createLegalIntellectualProperty(fields, key),
  (id, fields, key) => enterpriseApi.updateLegalIntellectualProperty(id, fields, key),
);
export const saveLitigation = savingWith<LegalLitigation>(
  (fields, key) => enterpriseApi.createLegalLitigation(fields, key),
  (id, fields, key) => enterpriseApi.updateLegalLitigation(id, fields, key),
);

// The records as they are stored now: a save sends whole records with their version.
export const readContract = ({ id, contractName }: LegalContract) =>
  findInList(
    id,
    async (page, keyword) => readPage(await enterpriseApi.listLegalContracts({ keyword, page, pageSize: 100 }), 'data'),
    contractName,
  );
/**
 * Found through the list, narrowed by type and name; the id identifies the row among others of the
 * same name.
 */
export const readProperty = ({ id, name, propertyType }: LegalIntellectualProperty) =>
  findInList(
    id,
    async (page, keyword) =>
      readPage(await enterpriseApi.listLegalIntellectualProperties({ type: propertyType, keyword, page, pageSize: 100 }), 'data'),
    name,
  );
/**
 * Litigations can be fetched by id, so no search is needed.
 */
export const readLitigation = async ({ id }: LegalLitigation) => (await enterpriseApi.getLegalLitigation(id)).record;
