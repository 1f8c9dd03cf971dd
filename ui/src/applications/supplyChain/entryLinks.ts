/**
 * Translates the name of an entry point into the module to open, the view within it and whether a
 * create form should open at once. Several names may share a view and differ only in that last
 * flag, as the two for purchase orders do.
 */
interface SupplyChainEntry {
  target: string;
  view: string;
  openCreate?: boolean;
}

/** Named entry points into a module's views. */
const supplyChainEntryLinks: Record<string, SupplyChainEntry> = {
  'inventory-balances': { target: 'inventory', view: 'balances' },
  'inventory-expiry-urgent': { target: 'inventory-expiry', view: 'URGENT' },
  'pending-purchase-orders': { target: 'procurement', view: 'orders' },
  'create-purchase-order': { target: 'procurement', view: 'orders', openCreate: true },
  'purchase-receipts': { target: 'procurement', view: 'receipts' },
  'purchase-inspections': { target: 'procurement', view: 'inspections' },
  'create-inventory-document': { target: 'inventory', view: 'documents', openCreate: true },
  'create-production-order': { target: 'production', view: 'orders', openCreate: true },
  'production-exceptions': { target: 'production', view: 'exceptions' },
  'create-sales-order': { target: 'sales', view: 'orders', openCreate: true },
  'sales-orders': { target: 'sales', view: 'orders' },
  'operations-exceptions': { target: 'operations', view: 'exceptions' },
};

/**
 * Checking for an own property keeps inherited names such as `toString` from resolving to
 * something that is no entry. Unknown, empty and absent names give undefined.
 */
export const resolveSupplyChainEntry = (name?: string): SupplyChainEntry | undefined =>
  name && Object.hasOwn(supplyChainEntryLinks, name) ? supplyChainEntryLinks[name] : undefined;
