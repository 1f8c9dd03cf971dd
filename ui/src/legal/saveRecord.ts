/*
 * Builds a save function for each of three kinds of legal record from a pair of create and update
 * calls, so that all of them decide in the same way between making and changing.
 */
import type { LegalContract, LegalIntellectualProperty, LegalLitigation } from '../../../common/api/legal';
import { enterpriseApi } from '../api';
import type { SaveCall } from '../kit';

/** Saves the whole of a record: a stored one is changed, any other made, once whatever becomes of the answers. */
const savingWith =
  <Row extends { id: string }>(
    create: (fields: Partial<Row>, key: string) => Promise<{ record: Row }>,
    update: (id: string, fields: Partial<Row>, key: string) => Promise<{ record: Row }>,
  ) =>
  (fields: Partial<Row>, call: SaveCall, stored?: Row): Promise<Row> => {
    // An update uses the request key of the call itself, while a create is handed its key by
    // call.create.
    const change = async ({ id }: Row) => (await update(id, fields, call.requestKey)).record;
    // call.create gets the update as well, which needs no more than the id of a row to write the
    // same fields to it.
    return stored ? change(stored) : call.create(async key => (await create(fields, key)).record, change);
  };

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
