import type { Asset, AssetPayload } from '../../../../common/api/assets';
import { assetApi } from '../../api';
import { type Save, useSave } from '../../kit';

/** Saves the whole of an asset: a stored one is changed, a new one made, once whatever becomes of the answers. */
export function useSaveAsset(stored?: Asset): Save<AssetPayload, Asset> {
  return useSave(
    'assets',
    (payload: AssetPayload, call) =>
      call.store(
        stored,
        key => assetApi.createAsset(payload, key),
        async ({ id, assetType }) => {
          if (assetType === payload.assetType) return assetApi.updateAsset(id, payload);
          // The type of a stored asset stays, so the one whose answer was lost gives way to another.
          await assetApi.deleteAsset(id, `replaced-${id}`);
          return assetApi.createAsset(payload, call.requestKey);
        },
      ),
    { success: stored ? '资产已更新' : '资产已创建', failure: '资产保存失败' },
  );
}
