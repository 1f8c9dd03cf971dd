// 计算两种颜色的对比度：node contrast.mjs <文字色> <背景色>，颜色写成 #rgb 或 #rrggbb。

export function contrast(first, second) {
  const [light, dark] = [luminance(first), luminance(second)].sort((a, b) => b - a);
  return (light + 0.05) / (dark + 0.05);
}

function luminance(colour) {
  const digits = /^#?([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(colour.trim())?.[1];
  if (!digits) throw new Error(`不是有效的颜色：${colour}`);
  const whole = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits;
  const [red, green, blue] = [0, 2, 4].map(at => {
    const part = Number.parseInt(whole.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

if (process.argv[1]?.endsWith('contrast.mjs')) {
  const [, , text, background] = process.argv;
  if (!text || !background) {
    console.log('用法：node contrast.mjs "#文字色" "#背景色"');
    process.exit(2);
  }
  const ratio = contrast(text, background);
  const verdict = ratio >= 4.5 ? '可以用于正文' : ratio >= 3 ? '只能用于大字、图标和边框' : '对比度不足';
  console.log(`${ratio.toFixed(2)}:1 ${verdict}`);
  process.exitCode = ratio >= 3 ? 0 : 1;
}
