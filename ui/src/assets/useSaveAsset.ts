import type { Asset, AssetPayload } from '../../../common/api/assets';
import { assetApi } from '../api';
import { type Save, useSave } from '../kit';

/** Saves the whole of an asset: a stored one is changed, a new one made, once whatever becomes of the answers. */
export function useSaveAsset(stored?: Asset): Save<AssetPayload, Asset> {
  return useSave(
    'assets',
    (payload: AssetPayload, call) =>
      stored
        ? assetApi.updateAsset(stored.id, payload)
        : call.create(
            key => assetApi.createAsset(payload, key),
            async made => {
              if (made.assetType === payload.assetType) return assetApi.updateAsset(made.id, payload);
              // The type of a stored asset stays, so the one whose answer was lost gives way to another.
              await assetApi.deleteAsset(made.id, `replaced-${made.id}`);
              return assetApi.createAsset(payload, call.requestKey);
            },
          ),
    { success: stored ? '资产已更新' : '资产已创建', failure: '资产保存失败' },
  );
}
