/*
 * Puts the asset area together: one store is built per kit and handed to each serve function, so
 * that all handlers work on the same records. The member handlers come straight from the store's
 * access object.
 */
import { assetsTable } from '../../../../common/api/assets';
import type { Area } from '../../kit';
import { serveCategories } from './categories';
import { serveLedger } from './ledger';
import { servePhotos } from './photos';
import { serveReturns } from './returns';
import { assetStore } from './store';
import { serveUnits } from './units';

/** Assets, their single units and who holds them. */
export const assets: Area = kit => {
  const store = assetStore(kit);
  const { access } = store;
  kit.serve(assetsTable, {
    getAssetAccess: access.access,
    listAssetMembers: access.list,
    saveAssetMember: access.save,
    removeAssetMember: access.remove,
  });
  for (const serve of [serveLedger, servePhotos, serveUnits, serveReturns, serveCategories]) serve(kit, store);
};
