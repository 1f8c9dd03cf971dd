/*
 * Defines the records and requests of asset management: assets, the single units they consist of,
 * return requests, categories and the members with access. An asset is created with a quantity,
 * and its units are then listed, edited, assigned and deleted by their own ids. Photos are
 * uploaded first; the returned URL can be sent for recognition, and the image itself goes into the
 * asset's `images`. Returns are only listed and reviewed here, and each review answers with the
 * request as it then stands.
 */
import { type ApplicationAccess, type ApplicationMember, type FormFile, type ItemPage, operation, type PageQuery } from '../contract';
import type { TeamMember } from '../team';

export type AssetType = 'fixed' | 'virtual';

export interface AssetImage {
  fileUrl: string;
  fileName?: string;
}

export interface Asset {
  id: string;
  name: string;
  code?: string;
  /** Chosen at creation and never changed. */
  assetType: AssetType;
  /** The name, not the id, of one of the type's categories. */
  assetCategory: string;
  quantity: number;
  /**
   * Optional, so absence means that the number is unknown, not that it is zero.
   */
  idleQuantity?: number;
  images: AssetImage[];
  remark?: string;
  createdAt: string;
}

/**
 * Leaves out what the caller does not set: the id, the idle quantity and the creation time.
 * Creation and update share it, so an update also has to send `assetType`, although that stays as
 * it was.
 */
export type AssetPayload = Pick<Asset, 'name' | 'code' | 'assetType' | 'assetCategory' | 'quantity' | 'images' | 'remark'>;

/**
 * Also the filter of `listAssetUnits`. It is separate from `isAvailable`, which can be edited
 * while the status cannot.
 */
export type AssetUnitStatus = 'idle' | 'assigned' | 'pending_return' | 'damaged';

export interface AssetUnit {
  id: string;
  serialNo: number;
  unitCode: string | null;
  unitValue: number | null;
  isAvailable: boolean;
  status: AssetUnitStatus;
  currentUserName: string;
}

/**
 * All three fields are required, so changing one means sending the current values of the other
 * two. Null is a valid code or value: `{ unitCode: null, unitValue: 300, isAvailable: true }` has
 * no code but keeps a value of 300.
 */
export type AssetUnitChanges = Pick<AssetUnit, 'unitCode' | 'unitValue' | 'isAvailable'>;

export interface AssetCategory {
  id: string;
  assetType: AssetType;
  name: string;
}

/**
 * Any field may be absent, even all of them. The asset type and the quantity are not among them
 * and have to come from elsewhere before an `AssetPayload` is complete.
 */
export interface AssetRecognitionResult {
  name?: string;
  code?: string;
  assetCategory?: string;
  remark?: string;
}

export interface AssetLifecycleRecord {
  id: string;
  /**
   * An open string, unlike the unit status, so code that branches on it needs a default;
   * `actionLabel` comes with each record.
   */
  action: string;
  actionLabel: string;
  fromUserName?: string;
  toUserName?: string;
  remark?: string;
  images: AssetImage[];
  createdAt: string;
}

/**
 * Carries the asset's name, code, type and images itself but no asset id, so a list can be shown
 * without loading assets. `assetImages` belongs to the asset, `images` to the request. The
 * reviewer fields are optional because a pending request has no review yet.
 */
export interface AssetReturnRequest {
  id: string;
  assetName: string;
  assetCode?: string;
  assetType: AssetType;
  assetCategory: string;
  assetImages: AssetImage[];
  applicantName: string;
  remark?: string;
  images: AssetImage[];
  status: 'pending' | 'approved' | 'rejected';
  reviewerName?: string;
  reviewRemark?: string;
  reviewedAt?: string;
  createdAt: string;
}

/**
 * Shared by the list and the export. The list adds paging to it; the export takes none, so it is
 * not limited to the page on view.
 */
export interface AssetFilters {
  keyword?: string;
  assetType?: AssetType;
  returnStatus?: 'all' | 'pending_return';
}

export interface ReturnRequestFilters extends PageQuery {
  keyword?: string;
  assetType?: AssetType;
  status?: AssetReturnRequest['status'];
}

export type AssetMenuKey = 'intake' | 'ledger' | 'requests';

/**
 * The routes in the table spell this prefix out themselves, so changing it here does not move
 * them.
 */
export const assetsBase = '/api/enterprise/asset-management';

/**
 * For deletions that need nothing but the id: `onlyId('a1')` gives `{ path: { id: 'a1' } }`.
 */
const onlyId = (id: string) => ({ path: { id } });

/**
 * Assets and units are separate resources: `:id` is an asset's id under `assets/` and a unit's id
 * under `units/`. Assignment takes several unit ids but one user. A review sends only the
 * decision, and renaming a category sends only the name, so its type cannot be changed that way.
 */
export const assetsTable = {
  getAssetAccess: operation('GET /api/enterprise/asset-management/access').takes<undefined>().returns<ApplicationAccess>(),
  listAssets: operation('GET /api/enterprise/asset-management/assets').takes<AssetFilters & PageQuery>().returns<ItemPage<Asset>>(),
  exportAssets: operation('GET /api/enterprise/asset-management/assets/export').takes<AssetFilters>().returnsFile(),
  getAsset: operation('GET /api/enterprise/asset-management/assets/:id').takes<undefined>().returns<Asset>(),
  createAsset: operation('POST /api/enterprise/asset-management/assets').takes<AssetPayload>().keyed().returns<Asset>(),
  updateAsset: operation('PUT /api/enterprise/asset-management/assets/:id').takes<AssetPayload>().returns<Asset>(),
  deleteAsset: operation('DELETE /api/enterprise/asset-management/assets/:id', onlyId).keyed().returns<object>(),
  uploadAssetPhoto: operation('POST /api/enterprise/asset-management/photos', (file: FormFile) => ({
    form: { file },
  }))
    .unkeyed()
    .returns<AssetImage>(),
  recognizeAssetPhoto: operation('POST /api/enterprise/asset-management/photos/recognize', (fileUrl: string) => ({
    body: { fileUrl },
  }))
    .unkeyed()
    .returns<AssetRecognitionResult>(),

  listAssetUnits: operation('GET /api/enterprise/asset-management/assets/:id/units')
    .takes<PageQuery & { status?: AssetUnitStatus }>()
    .returns<ItemPage<AssetUnit> & { page: number }>(),
  updateAssetUnit: operation('PUT /api/enterprise/asset-management/units/:id').takes<AssetUnitChanges>().returns<AssetUnit>(),
  /** `quantity` is what the asset has left; absent if the unit was already deleted. */
  deleteAssetUnit: operation('DELETE /api/enterprise/asset-management/units/:id', onlyId).keyed().returns<{ quantity?: number }>(),
  assignAssetUnits: operation('POST /api/enterprise/asset-management/units/assign', (unitIds: string[], userId: string) => ({
    body: { unitIds, userId },
  }))
    .keyed({ record: ['unitIds'] })
    .returns<AssetUnit[]>(),
  getAssetUnitLifecycle: operation('GET /api/enterprise/asset-management/units/:id/lifecycle')
    .takes<undefined>()
    .returns<{ lifecycle: AssetLifecycleRecord[] }>(),
  listAssetAssignableMembers: operation('GET /api/enterprise/asset-management/assignable-members')
    .takes<undefined>()
    .returns<TeamMember[]>(),

  listAssetReturnRequests: operation('GET /api/enterprise/asset-management/return-requests')
    .takes<ReturnRequestFilters>()
    .returns<ItemPage<AssetReturnRequest>>(),
  reviewAssetReturnRequest: operation(
    'POST /api/enterprise/asset-management/return-requests/:id/review',
    (id: string, approved: boolean) => ({
      path: { id },
      body: { approved },
    }),
  )
    .keyed()
    .returns<AssetReturnRequest>(),

  listAssetCategories: operation('GET /api/enterprise/asset-management/categories', (assetType?: AssetType) => ({
    query: { assetType },
  })).returns<AssetCategory[]>(),
  createAssetCategory: operation('POST /api/enterprise/asset-management/categories', (assetType: AssetType, name: string) => ({
    body: { assetType, name },
  }))
    .keyed()
    .returns<AssetCategory>(),
  updateAssetCategory: operation('PATCH /api/enterprise/asset-management/categories/:id', (id: string, name: string) => ({
    path: { id },
    body: { name },
  })).returns<AssetCategory>(),
  deleteAssetCategory: operation('DELETE /api/enterprise/asset-management/categories/:id').takes<undefined>().returns<object>(),
  listAssetMembers: operation('GET /api/enterprise/asset-management/members').takes<undefined>().returns<ApplicationMember[]>(),
  saveAssetMember: operation('PUT /api/enterprise/asset-management/members')
    .takes<Omit<ApplicationMember, 'id'>>()
    .returns<ApplicationMember>(),
  removeAssetMember: operation('DELETE /api/enterprise/asset-management/members/:id').takes<undefined>().returns<object>(),
};
