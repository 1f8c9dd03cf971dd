import { serveTools } from '../../toolServer';
import { createDeviceApi } from '../deviceApi';
import { createMediaServer } from '../media/server';

const {
  QIWU_MEDIA_API_BASE: base = '',
  QIWU_MEDIA_LLM_PROXY_BASE: proxyBase = '',
  QIWU_DESKTOP_TOKEN: token = '',
  QIWU_MEDIA_BRIDGE_URL: url = '',
  QIWU_MEDIA_BRIDGE_TOKEN: bridgeToken = '',
  QIWU_MEDIA_OUTPUT_DIR: outputDir = '',
} = process.env;

void serveTools(
  createMediaServer({ api: createDeviceApi({ base, token }), proxyBase, token, bridge: { url, token: bridgeToken }, outputDir }),
);
