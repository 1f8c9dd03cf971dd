/** The address of the page's main picture, or else of a file that it offers. */
export default function findMedia(hint: string): { url: string } | { error: string } {
  const wanted = hint.trim().toLowerCase();
  // `currentSrc` is the candidate that the browser chose from a `srcset`. Embedded `data:` and
  // `blob:` pictures are dropped, since only http addresses are kept.
  const images = Array.from(document.images, image => ({
    url: image.currentSrc || image.src,
    words: `${image.alt} ${image.title}`.toLowerCase(),
    area: image.naturalWidth * image.naturalHeight,
  })).filter(({ url }) => /^https?:/i.test(url));
  const fitting = wanted ? images.filter(({ url, words }) => words.includes(wanted) || url.toLowerCase().includes(wanted)) : [];
  // A hint that fits no picture is ignored, so links are considered only if the page has no
  // picture with an http address. An 800×600 picture (480000) beats a 200×200 one (40000); with
  // equal areas the first stays.
  const [first, ...others] = fitting.length > 0 ? fitting : images;
  if (first) return { url: others.reduce((largest, image) => (image.area > largest.area ? image : largest), first).url };

  const links = [...document.querySelectorAll<HTMLAnchorElement>('a[href]')].filter(
    link => link.hasAttribute('download') || /\.(pdf|zip|xlsx|docx|csv)$/i.test(link.href),
  );
  const link = (wanted && links.find(({ textContent, href }) => `${textContent} ${href}`.toLowerCase().includes(wanted))) || links[0];
  return link ? { url: link.href } : { error: '页面上没有找到匹配的图片或可下载文件' };
}
