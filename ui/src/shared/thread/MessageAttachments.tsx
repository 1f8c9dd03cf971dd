/*
 * Splits a message's attachments into images, drawn as a wrapping row, and other files, drawn as
 * cards below. The host's project root and device are handed down to both, and a click on an image
 * is passed up as a preview request if the host takes them.
 */
import type { AssistantAttachment } from '../../../../common/api/chat';
import { Box } from '../../kit';
import { ConversationImage } from './markdown/ConversationImage';
import { FileCard } from './markdown/FileAttachmentChip';

/** What a message asks its host to show in full size. */
export interface PreviewRequest {
  type: 'image' | 'video';
  url: string;
  displayUrl?: string;
  name?: string;
}

interface Place {
  /** Inside a reply, where files take the full width. */
  embedded?: boolean;
  projectRoot?: string;
  /**
   * The device used for an attachment that names none itself; an empty `deviceId` counts as none.
   */
  resourceDeviceId?: string;
}

interface MessageAttachmentsProps extends Place {
  attachments: AssistantAttachment[];
  alignRight?: boolean;
  /**
   * Without it the images get no preview handler. File cards don't use it.
   */
  onPreview?(media: PreviewRequest): void;
}

/** A message's images, then its other files. */
export function MessageAttachments({ attachments, alignRight = false, onPreview, ...place }: MessageAttachmentsProps) {
  // Both filters keep the original order within their group, and any type other than `image`
  // becomes a file card.
  const images = attachments.filter(({ type }) => type === 'image');
  const files = attachments.filter(({ type }) => type !== 'image');
  if (attachments.length === 0) return null;
  // The index in the keys keeps two attachments with the same URL, or with none, apart.
  return (
    <Box data-message-attachments="" sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 0.5, maxWidth: '100%' }}>
      {images.length > 0 && (
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, justifyContent: alignRight ? 'flex-end' : 'flex-start' }}>
          {images.map(({ url, name, deviceId }, index) => (
            <ConversationImage
              key={`${url}:${index}`}
              compact
              url={url}
              name={name}
              projectRoot={place.projectRoot}
              deviceId={deviceId || place.resourceDeviceId}
              onPreview={onPreview && ((remoteUrl, displayUrl) => onPreview({ type: 'image', url: remoteUrl, displayUrl, name }))}
            />
          ))}
        </Box>
      )}
      {files.map((file, index) => (
        <FileAttachmentRow key={`${file.url}:${index}`} attachment={file} {...place} />
      ))}
    </Box>
  );
}

function FileAttachmentRow({ attachment, embedded, projectRoot, resourceDeviceId }: Place & { attachment: AssistantAttachment }) {
  const { url, name, deviceId } = attachment;
  // A file without a URL still gets its card, with an empty `url`, and one without a name is
  // labelled 附件.
  return (
    <FileCard
      url={url ?? ''}
      fileName={name || '附件'}
      projectRoot={projectRoot}
      deviceId={deviceId || resourceDeviceId}
      fullWidth={embedded}
    />
  );
}
