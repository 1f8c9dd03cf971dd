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
            made => assetApi.updateAsset(made.id, payload),
          ),
    { success: stored ? '资产已更新' : '资产已创建', failure: '资产保存失败' },
  );
}
