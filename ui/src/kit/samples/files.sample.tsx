/*
 * Shows file upload, attachment lists and an image field without a server. The intake simulates
 * uploads with progress and failure, and its files are mapped to tiles below the drop area. The
 * attachment section renders one fixed list in three looks.
 */
import { useState } from 'react';
import { FileDrop, FileTiles, ImageUploadField, PageContainer, PageHeader, SectionCard, useFileIntake } from '..';

/**
 * Encoding is needed because the '#' of a colour would otherwise start a fragment and cut the data
 * address short. The text goes into the markup as it is, so it must not contain '<' or '&'.
 */
const picture = (text: string, color: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="640" height="420"><rect width="640" height="420" fill="${color}"/><text x="50%" y="52%" font-size="48" text-anchor="middle" fill="#fff">${text}</text></svg>`)}`;
/**
 * Covers two images, a document with an address and a failed upload that has an error and no
 * address.
 */
const shown = [
  { name: '营业执照正本（2025 年度年检后重新扫描的版本）.png', url: picture('营业执照', '#157A58'), isImage: true },
  { name: '现场照片.png', url: picture('现场照片', '#1D4ED8'), isImage: true },
  { name: '采购合同.pdf', url: 'https://example.com/contract.pdf' },
  { name: '对账单.xlsx', error: '上传失败：网络连接已断开' },
];

export default function Files() {
  const [images, setImages] = useState([shown[0].url!]);
  const intake = useFileIntake<string>({
    upload: async (file, { onProgress, signal }) => {
      // Reports 0, 20 and so on up to 100 with 100 ms after each, about 600 ms in total; an abort
      // ends the loop early.
      for (let percent = 0; percent <= 100 && !signal.aborted; percent += 20) {
        onProgress(percent);
        await new Promise(done => setTimeout(done, 100));
      }
      // A file name containing '坏' fails, and only after the progress has run.
      if (file.name.includes('坏')) throw new Error('文件已损坏');
      return file.name;
    },
    onFailure: 'keepRest',
    max: 5,
    maxBytes: 10 * 1024 * 1024,
  });
  // A file without a preview is shown as no image. Tiles report a position while the intake
  // removes by key, so the index is translated first.
  return (
    <PageContainer sx={{ gap: 2 }}>
      <PageHeader title="文件" description="选择、拖入和粘贴的文件走同一条路" />
      <SectionCard title="上传">
        <FileDrop intake={intake} title="拖入、粘贴或选择文件" hint="最多 5 个，单个不超过 10MB">
          <FileTiles
            files={intake.files.map(file => ({ ...file, url: file.previewUrl, isImage: !!file.previewUrl }))}
            look="rows"
            onRemove={index => intake.remove(intake.files[index].key)}
          />
        </FileDrop>
      </SectionCard>
      <SectionCard title="附件">
        <FileTiles files={shown} onRemove={() => {}} />
        <FileTiles files={shown} look="rows" />
        <FileTiles files={shown} look="chips" max={2} onRemove={() => {}} />
      </SectionCard>
      <SectionCard title="图片">
        <ImageUploadField
          label="品牌 Logo"
          value={images}
          onChange={setImages}
          category="samples"
          maxFiles={3}
          upload={async file => URL.createObjectURL(file)}
        />
      </SectionCard>
    </PageContainer>
  );
}
