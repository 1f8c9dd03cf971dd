/*
 * Draws an animated light along the edges of a canvas with one WebGL2 program. Setup happens once
 * in `createGlow`, and the returned methods then control a frame loop that draws no more often
 * than the renderer can afford. The loop and the resize observer share the running flag, so a
 * paused glow is not redrawn. Starting and fading are independent: the canvas begins transparent,
 * and `fadeIn` has to be called for the light to be seen. After `dispose` the context is lost and
 * the glow cannot be used again.
 */
import { nextFrame, now } from './clean';

const vertexShader = `#version 300 es
in vec2 corner;
void main() { gl_Position = vec4(corner, 0.0, 1.0); }`;

// Draws a glow along the edges of a rounded frame; its colours travel around the frame and its width pulses.
const fragmentShader = `#version 300 es
precision highp float;
uniform vec2 size;
uniform float reach;
uniform float time;
uniform float strength;
out vec4 colour;

float insideDepth(vec2 place, vec2 half_size, float radius) {
  vec2 corner = abs(place) - half_size + radius;
  return -(length(max(corner, 0.0)) + min(max(corner.x, corner.y), 0.0) - radius);
}

void main() {
  vec2 place = gl_FragCoord.xy - size * 0.5;
  float depth = max(insideDepth(place, size * 0.5, reach * 0.6), 0.0);
  float angle = atan(place.y / size.y, place.x / size.x);
  float wave = 0.78 + 0.14 * sin(angle * 3.0 + time * 0.9) + 0.08 * sin(angle * 5.0 - time * 0.6);
  float light = exp(-3.2 * depth / (reach * wave));
  float turn = 0.5 + 0.5 * sin(angle + time * 0.5);
  float shimmer = 0.5 + 0.5 * sin(angle * 2.0 - time * 0.35);
  vec3 hue = mix(vec3(0.25, 0.48, 1.0), vec3(0.55, 0.36, 0.98), turn);
  hue = mix(hue, vec3(0.16, 0.78, 0.92), shimmer * 0.45);
  float alpha = light * strength;
  colour = vec4(hue * alpha, alpha);
}`;

/** The glow needs no sharp edges, so it is drawn small and scaled up by the browser. */
const scale = 1 / 4;
/**
 * In CSS pixels; the shader gets it scaled, as 64 / 4 = 16 canvas pixels.
 */
const reachPx = 64;
const frameMs = { graphicsCard: 33, processor: 200 };

/** A soft coloured light along the edges of a canvas. Fails where WebGL2 is unavailable. */
export function createGlow({ mode, styles }: { mode: 'dark' | 'light'; styles: Partial<CSSStyleDeclaration> }) {
  const element = document.createElement('canvas');
  Object.assign(element.style, { width: '100%', height: '100%', opacity: '0', transition: 'opacity 600ms ease', ...styles });
  const gl = element.getContext('webgl2', { antialias: false, powerPreference: 'low-power' });
  if (!gl) throw new Error('WebGL2 is unavailable');

  const program = gl.createProgram();
  for (const [type, source] of [
    [gl.VERTEX_SHADER, vertexShader],
    [gl.FRAGMENT_SHADER, fragmentShader],
  ] as const) {
    // Compile errors are not checked one by one, because a shader that failed to compile also
    // makes the linking below fail.
    const shader = gl.createShader(type)!;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) throw new Error(`Glow: ${gl.getProgramInfoLog(program)}`);
  // biome-ignore lint/correctness/useHookAtTopLevel: a WebGL call, not a hook
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  // One triangle that reaches past the clip area, to 3 on each axis, covers the whole square from
  // -1 to 1, so no second triangle is needed.
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
  const corner = gl.getAttribLocation(program, 'corner');
  gl.enableVertexAttribArray(corner);
  gl.vertexAttribPointer(corner, 2, gl.FLOAT, false, 0, 0);
  const place = (name: string) => gl.getUniformLocation(program, name);
  const [size, reach, time, strength] = [place('size'), place('reach'), place('time'), place('strength')];

  const frame = isSoftwareRendered(gl) ? frameMs.processor : frameMs.graphicsCard;
  // Time runs on during a pause, so the animation resumes at a later phase instead of where it
  // stopped.
  const started = now();
  let isRunning = false;
  // Differs from `isRunning` between a pause and the next callback. A `start` in that gap finds
  // the old loop still scheduled and must not begin a second one.
  let isLooping = false;
  let lastDrawn = 0;
  let follower: ResizeObserver | undefined;

  function draw() {
    const { width, height } = element;
    gl!.viewport(0, 0, width, height);
    gl!.uniform2f(size, width, height);
    gl!.uniform1f(reach, reachPx * scale);
    gl!.uniform1f(time, (now() - started) / 1000);
    gl!.uniform1f(strength, mode === 'dark' ? 0.75 : 0.55);
    gl!.drawArrays(gl!.TRIANGLES, 0, 3);
  }
  function loop() {
    isLooping = isRunning;
    if (!isRunning) return;
    // The callback is requested again whether or not it draws. At 60 callbacks a second and a
    // `frame` of 33, about every second one draws.
    if (now() - lastDrawn >= frame) {
      lastDrawn = now();
      draw();
    }
    nextFrame(loop);
  }

  return {
    element,
    /** Follows the size of another element. */
    autoResize(followed: Element) {
      // Only one element is followed at a time; a new call replaces the former one.
      follower?.disconnect();
      follower = new ResizeObserver(() => {
        // A followed element of 1200 by 800 gives a canvas of 300 by 200. The minimum of 1 keeps a
        // collapsed element from producing an empty canvas.
        element.width = Math.max(1, Math.round(followed.clientWidth * scale));
        element.height = Math.max(1, Math.round(followed.clientHeight * scale));
        // Setting a canvas size clears it, so waiting for the next due frame would show a blank
        // flash.
        if (isRunning) draw();
      });
      follower.observe(followed);
    },
    start() {
      isRunning = true;
      if (!isLooping) loop();
    },
    pause() {
      isRunning = false;
    },
    fadeIn() {
      element.style.opacity = '1';
    },
    fadeOut() {
      element.style.opacity = '0';
    },
    dispose() {
      // The pending callback sees this flag and ends the loop before it would draw on the lost
      // context.
      isRunning = false;
      follower?.disconnect();
      gl.getExtension('WEBGL_lose_context')?.loseContext();
      element.parentNode?.removeChild(element);
    },
  };
}

/** Without a graphics card every frame costs CPU time, so the glow is then animated more slowly. */
function isSoftwareRendered(gl: WebGL2RenderingContext): boolean {
  // Without the extension, only the general renderer name is available, which may hide that the
  // drawing is done in software; the faster rate is then used.
  const info = gl.getExtension('WEBGL_debug_renderer_info');
  return /swiftshader|llvmpipe|software|basic render/i.test(String(gl.getParameter(info ? info.UNMASKED_RENDERER_WEBGL : gl.RENDERER)));
}

export type Glow = ReturnType<typeof createGlow>;
