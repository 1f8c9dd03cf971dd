import { operation } from '../contract';

/** A computer that is bound to a member of the team. */
export interface RemoteDevice {
  id: string;
  name: string;
  platform: string;
  online: boolean;
  /** A task is running on it. */
  running: boolean;
}

/** Managers see all computers of the team, other members their own. */
export const devicesTable = {
  listDevices: operation('GET /api/enterprise/devices').takes<undefined>().returns<{ devices: RemoteDevice[] }>(),
  stopDeviceTask: operation('POST /api/enterprise/devices/:deviceId/stop').takes<undefined>().unkeyed().returns<object>(),
  unbindDevice: operation('DELETE /api/enterprise/devices/:deviceId').takes<undefined>().returns<object>(),
};
