import { type CanvasContext, type CanvasTab, serviceById } from './canvasContext';

export function normalizeCanvasPath(path: unknown) {
  const text = String(path ?? '').trim();
  return text.startsWith('/') ? text : `/${text}`;
}

/** The full address of a tab's page. */
export function canvasTabUrl(context: CanvasContext, { serviceId, path }: Pick<CanvasTab, 'serviceId' | 'path'>) {
  const service = serviceById(context, serviceId);
  if (!service?.url) throw new Error(`${service?.label ?? '当前端'}的预览服务尚未启动`);
  // A path may begin with two slashes, which must not name another host.
  return new URL(new URL(service.url).origin + normalizeCanvasPath(path)).href;
}
