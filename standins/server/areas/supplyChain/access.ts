/*
 * Binds the general application access to the supply chain, with the keys of its menus as the ones
 * that can be granted.
 */
import { supplyChainMenus } from '../../../../common/api/supplyChain';
import { applicationAccess } from '../../applicationAccess';
import type { ServerKit } from '../../kit';

const menuKeys = supplyChainMenus.map(menu => menu.key);

/** Who may use the supply chain's menus. */
export const supplyChainAccess = (kit: ServerKit) =>
  applicationAccess(kit, 'supply-chain', '供应链', menuKeys, { openUntilFirstMember: true });
