/*
 * Offers the desktop to a model as tools. An action tool first checks its input, then asks for
 * confirmation and only then touches the desktop, so an error at either step leaves the computer
 * unchanged. The screenshot and the screen size need no confirmation. Coordinates are those of the
 * screenshot, and the desktop converts them for the mouse.
 */
import { z } from 'zod';
import { createToolServer, Picture } from '../../toolServer';
import type { Desktop, Position } from './desktop';

interface Options {
  desktop: Desktop;
  /** Rejects if the user declines the action. */
  confirm(action: string, detail: string, signal: AbortSignal): Promise<void>;
  /**
   * Leaves only the screenshot tool.
   */
  readOnly?: boolean;
}

/**
 * The schema already rules out fractions and negative numbers, so checkPlace compares only with
 * the far edges.
 */
const coordinate = z.number().int().min(0);
const place = { x: coordinate.describe('横坐标，像素，与截图一致'), y: coordinate.describe('纵坐标，像素，与截图一致') };
const optionalPlace = { x: place.x.optional(), y: place.y.optional() };
const buttonNames = { left: '左键', right: '右键', middle: '中键' };
const directionNames = { up: '上', down: '下', left: '左', right: '右' };

/** The screen, mouse and keyboard of this computer as tools for a model. */
export function createComputerUseServer({ desktop, confirm, readOnly }: Options) {
  const tools = createToolServer('qiwu-computer-use');

  tools.tool('screenshot', {
    description: '截取当前屏幕。图片与屏幕坐标一一对应，操作前后都应截图确认。',
    input: {},
    async run() {
      const { base64, ...size } = await desktop.screenshot();
      return new Picture(base64, 'image/png', size);
    },
  });
  // The tools below are never registered in a read-only run, so a model can't even see them.
  if (readOnly) return tools;

  // Returns undefined if no place is given, which means the current mouse position. One coordinate
  // alone is an error. The size is asked for on each call, because the display can change.
  async function checkPlace({ x, y }: Partial<Position>): Promise<Position | undefined> {
    if (x === undefined && y === undefined) return undefined;
    if (x === undefined || y === undefined) throw new Error('x 和 y 必须同时提供');
    const { width, height } = await desktop.size();
    if (x >= width || y >= height) throw new Error(`坐标 (${x}, ${y}) 不在屏幕内，屏幕大小为 ${width}×${height}`);
    return { x, y };
  }
  const at = (position?: Position) => (position ? `坐标 (${position.x}, ${position.y})` : '当前鼠标位置');

  tools.tool('screen_size', { description: '查询屏幕的宽和高（像素）。', input: {}, run: () => desktop.size() });

  tools.tool('mouse_move', {
    description: '把鼠标移动到屏幕上的坐标。',
    input: place,
    async run(input, signal) {
      // The schema requires both coordinates, so the result can't be undefined here.
      const position = (await checkPlace(input))!;
      await confirm('移动鼠标', at(position), signal);
      await desktop.moveTo(position);
      return position;
    },
  });

  tools.tool('click', {
    description: '点击鼠标。提供坐标时先移动到该处，否则在当前位置点击。',
    input: {
      ...optionalPlace,
      button: z.enum(['left', 'right', 'middle']).default('left').describe('鼠标按键'),
      double: z.boolean().default(false).describe('是否双击'),
    },
    async run({ button, double, ...input }, signal) {
      // Checked before the confirmation, so the user isn't asked about a place that doesn't exist.
      const position = await checkPlace(input);
      await confirm('点击', `${at(position)}，${double ? '双击' : ''}${buttonNames[button]}`, signal);
      if (position) await desktop.moveTo(position);
      await desktop.click(button, double);
      return { ...position, button, double };
    },
  });

  tools.tool('type_text', {
    description: '在当前光标处输入文字，支持中文和多行。输入前先点击目标输入框。',
    input: { text: z.string().min(1).max(20_000).describe('要输入的文字') },
    async run({ text }, signal) {
      // Only the question is shortened: for 600 characters it shows the first 500 and the total,
      // but all 600 are typed.
      await confirm('输入文字', text.length > 500 ? `${text.slice(0, 500)}…（共 ${text.length} 字）` : text, signal);
      await desktop.type(text);
      return { typed: text.length };
    },
  });

  tools.tool('press_keys', {
    description: '同时按下一组按键再松开，例如 ["ctrl","s"]、["enter"]、["alt","f4"]。',
    input: { keys: z.array(z.string().min(1)).min(1).max(5).describe('按键名称，组合键按顺序给出') },
    async run({ keys }, signal) {
      // Joined in the given order, so ["ctrl", "s"] is shown as "ctrl + s".
      await confirm('按键', keys.join(' + '), signal);
      await desktop.press(keys);
      return { keys };
    },
  });

  tools.tool('scroll', {
    description: '滚动鼠标滚轮。提供坐标时先移动到该处。',
    input: {
      ...optionalPlace,
      direction: z.enum(['up', 'down', 'left', 'right']).default('down').describe('滚动方向'),
      amount: z.number().int().min(1).max(50).default(3).describe('滚动格数'),
    },
    async run({ direction, amount, ...input }, signal) {
      const position = await checkPlace(input);
      await confirm('滚动', `${at(position)}，向${directionNames[direction]} ${amount} 格`, signal);
      // The wheel acts where the pointer is, so the pointer has to move first.
      if (position) await desktop.moveTo(position);
      await desktop.scroll(direction, amount);
      // Without a position the spread adds nothing, and the answer has no coordinates.
      return { ...position, direction, amount };
    },
  });

  return tools;
}
