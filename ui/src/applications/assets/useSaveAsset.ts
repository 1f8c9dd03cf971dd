import type { Asset, AssetPayload } from '../../../../common/api/assets';
import { assetApi } from '../../api';
import { type Save, useSave } from '../../kit';

/** Creates or updates an asset. What is entered after a lost response is another asset: it never changes the one before it. */
export function useSaveAsset(stored?: Asset): Save<AssetPayload, Asset> {
  return useSave(
    'assets',
    (payload: AssetPayload, { requestKey }) =>
      stored ? assetApi.updateAsset(stored.id, payload) : assetApi.createAsset(payload, requestKey),
    { success: stored ? '资产已更新' : '资产已创建', failure: '资产保存失败' },
  );
}
