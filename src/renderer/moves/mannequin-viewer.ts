/**
 * Moves performed by the mannequin, on any number of canvases at once. They share one WebGL renderer, since a browser has
 * few of those to give: each picture is drawn in its corner and copied from there. Load this module on first use, `three`
 * comes with it.
 */
import {
  type AnimationAction,
  AnimationClip,
  AnimationMixer,
  DirectionalLight,
  type Group,
  HemisphereLight,
  LoopOnce,
  LoopRepeat,
  MathUtils,
  Mesh,
  PerspectiveCamera,
  PlaneGeometry,
  PropertyBinding,
  QuaternionKeyframeTrack,
  Scene,
  ShadowMaterial,
  SkinnedMesh,
  VectorKeyframeTrack,
  WebGLRenderer,
} from "three";
import { type GLTF, GLTFLoader } from "three/examples/jsm/loaders/GLTFLoader.js";
import { clone } from "three/examples/jsm/utils/SkeletonUtils.js";
import mannequinFile from "../../../resources/mannequin/mannequin.glb?url";
import { isOwnMove } from "../../shared/design/records/animation.ts";
import { ownMoveInfo } from "../../shared/moves/library.ts";
import { boneMotion } from "../../shared/rig/mannequin/bones.ts";
import { animationOf, readGlb } from "../../shared/rig/mannequin/glb.ts";
import { MANNEQUIN_BONES, motionFromGltf } from "../../shared/rig/mannequin/motion-clip.ts";

/** What one canvas shows. */
export type MannequinShow = {
  /** A built-in move's name or an own move's id. */
  move: string;
  /** A move that doesn't loop is played again after a moment. */
  loop: boolean;
  /** It stands as the move begins. */
  still?: boolean;
  /** Degrees by which the figure is turned. */
  turn: number;
  /** Degrees by which one looks down at it. */
  pitch: number;
  /** How many metres fill the canvas from top to bottom. */
  framed?: number;
  /** The height, in metres, of what is in the middle. */
  lookAt?: number;
};

export type MannequinHandle = { set(next: Partial<MannequinShow>): void; detach(): void };

type MannequinViewer = {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  scene: Scene;
  camera: PerspectiveCamera;
  ground: Mesh<PlaneGeometry, ShadowMaterial>;
  light: DirectionalLight;
  /** This viewer's own figure, once it is loaded. */
  model?: Group;
  mixer?: AnimationMixer;
  action?: AnimationAction | undefined;
  clips: AnimationClip[];
  show: MannequinShow;
  seen: boolean;
  /** Seconds since it was drawn. */
  waited: number;
  /** When a move that plays once was found at its end. */
  ended?: number | undefined;
  observer: IntersectionObserver;
};

const FOV = 28;
const FRAMED = 2.5;
const LOOK_AT_Y = 0.95;
/** How long a move that plays once rests at its end. */
const HOLD_MS = 300;
const OWN_CLIPS_KEPT = 60;
/** By so many seconds a figure moves on at most from one picture to the next, however long the page was busy. */
const LONGEST_STEP = 0.1;
/** After so long in one frame of the page, the figures that are left wait for the next. */
const BUDGET_MS = 12;
/** Without a graphics card a figure that is drawn in every frame of the page takes a whole core: 20 times a second is enough. */
const SOFTWARE_STEP = 0.04;

let mannequin: Promise<GLTF | null> | undefined;
let renderer: WebGLRenderer | null | undefined;
/** Seconds from one picture of a figure to the next, at least. */
let step = 0;
/** The least recently used first. */
const ownClips = new Map<string, AnimationClip>();
const readingClips = new Map<string, Promise<AnimationClip | null>>();
const shown = new Set<MannequinViewer>();
let frame: number | undefined;
let lastTime: number | undefined;

/** Null where there is no 3D. The canvas's own size is the picture's. */
export function attach(canvas: HTMLCanvasElement, show: MannequinShow): MannequinHandle | null {
  const ctx = canvas.getContext("2d");
  if (!ctx || !sharedRenderer()) return null;
  const observer = new IntersectionObserver((entries) => {
    viewer.seen = entries.some((entry) => entry.isIntersecting);
  });
  const viewer: MannequinViewer = { canvas, ctx, ...stage(), clips: [], show, seen: false, waited: 0, observer };
  observer.observe(canvas);
  aim(viewer);
  shown.add(viewer);
  frame ??= requestAnimationFrame(tick);

  mannequin ??= new GLTFLoader().loadAsync(mannequinFile).catch((error) => {
    console.warn("the mannequin can't be shown:", error);
    return null;
  });
  void mannequin.then((file) => {
    if (file && shown.has(viewer)) dress(viewer, file);
  });

  return {
    set(next) {
      const before = viewer.show;
      viewer.show = { ...before, ...next };
      const { pitch, framed, lookAt, move, loop, still } = viewer.show;
      if (pitch !== before.pitch || framed !== before.framed || lookAt !== before.lookAt) aim(viewer);
      if (move !== before.move || loop !== before.loop || still !== before.still) play(viewer);
    },
    detach() {
      if (!shown.delete(viewer)) return;
      viewer.observer.disconnect();
      viewer.mixer?.stopAllAction();
      viewer.model?.traverse((part) => {
        if (part instanceof SkinnedMesh) part.skeleton.dispose(); // body and materials are everybody's
      });
      viewer.ground.geometry.dispose();
      viewer.ground.material.dispose();
      viewer.light.dispose();
      if (shown.size > 0 || frame === undefined) return;
      cancelAnimationFrame(frame);
      frame = undefined;
      lastTime = undefined;
    },
  };
}

function sharedRenderer(): WebGLRenderer | null {
  if (renderer !== undefined) return renderer;
  renderer = newRenderer(true);
  // Without a graphics card smooth edges and shadows are what takes longest, and the page waits for every picture.
  if (renderer && isSoftware(renderer)) {
    renderer.forceContextLoss();
    renderer.dispose();
    renderer = newRenderer(false);
    step = SOFTWARE_STEP;
  }
  return renderer;
}

function newRenderer(isFine: boolean): WebGLRenderer | null {
  try {
    const made = new WebGLRenderer({ alpha: true, antialias: isFine });
    made.setClearColor(0x000000, 0);
    made.setScissorTest(true);
    made.shadowMap.enabled = isFine;
    return made;
  } catch {
    return null; // no WebGL here, which the caller says in the picture's place
  }
}

function isSoftware(made: WebGLRenderer): boolean {
  const gl = made.getContext();
  const info = gl.getExtension("WEBGL_debug_renderer_info");
  return /swiftshader|llvmpipe|software/i.test(info ? gl.getParameter(info.UNMASKED_RENDERER_WEBGL) : "");
}

function stage(): Pick<MannequinViewer, "scene" | "camera" | "ground" | "light"> {
  const light = new DirectionalLight(0xffffff, 2.4);
  light.position.set(1.5, 4, 3);
  light.castShadow = true;
  light.shadow.mapSize.set(1024, 1024);
  Object.assign(light.shadow.camera, { left: -1.6, right: 1.6, top: 1.6, bottom: -1.6, near: 0.5, far: 10 });
  const ground = new Mesh(new PlaneGeometry(8, 8), new ShadowMaterial({ opacity: 0.22 }));
  ground.rotation.x = -Math.PI / 2;
  ground.receiveShadow = true;
  const scene = new Scene();
  scene.add(new HemisphereLight(0xffffff, 0x6b6b6b, 2.2), light, ground);
  return { scene, light, ground, camera: new PerspectiveCamera(FOV, 1, 0.1, 50) };
}

/** Gives a viewer a figure of its own. */
function dress(viewer: MannequinViewer, { scene, animations }: GLTF): void {
  const model = clone(scene) as Group;
  model.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    part.castShadow = true;
    part.frustumCulled = false; // its box is that of the figure at rest
  });
  viewer.model = model;
  viewer.mixer = new AnimationMixer(model);
  viewer.clips = animations;
  viewer.scene.add(model);
  play(viewer);
}

function aim({ camera, show }: MannequinViewer): void {
  const { framed = FRAMED, lookAt = LOOK_AT_Y } = show;
  const distance = framed / 2 / Math.tan(MathUtils.degToRad(FOV / 2));
  const pitch = MathUtils.degToRad(show.pitch);
  camera.position.set(0, lookAt + distance * Math.sin(pitch), distance * Math.cos(pitch));
  camera.lookAt(0, lookAt, 0);
  camera.far = Math.max(50, 4 * distance);
  camera.updateProjectionMatrix();
}

function play(viewer: MannequinViewer): void {
  const { mixer, show, action: before } = viewer;
  if (!mixer) return;
  const { move, loop } = show;
  const clip = viewer.clips.find(({ name }) => name === move) ?? ownClips.get(move);
  before?.stop();
  const old = before?.getClip();
  if (old && old !== clip && isOwnMove(old.name)) mixer.uncacheAction(old);
  viewer.ended = undefined;
  viewer.action = clip && mixer.clipAction(clip);
  if (!viewer.action) {
    void ownClip(move)?.then((found) => {
      if (found && shown.has(viewer) && viewer.show.move === move) play(viewer);
    });
    return;
  }
  viewer.action.reset();
  viewer.action.setLoop(loop ? LoopRepeat : LoopOnce, Number.POSITIVE_INFINITY);
  viewer.action.clampWhenFinished = true;
  viewer.action.play();
}

function tick(now: number): void {
  frame = shown.size > 0 ? requestAnimationFrame(tick) : undefined;
  const seconds = lastTime === undefined ? 0 : Math.min(LONGEST_STEP, (now - lastTime) / 1000);
  lastTime = frame === undefined ? undefined : now;
  const gl = sharedRenderer();
  if (!gl) return;
  fitLargest(gl);
  const start = performance.now();
  for (const viewer of [...shown]) {
    if (!viewer.seen) continue;
    viewer.waited = Math.min(LONGEST_STEP, viewer.waited + seconds);
    const isDue = viewer.waited === 0 || viewer.waited >= step; // a new one at once
    if (!isDue || performance.now() - start > BUDGET_MS) continue;
    draw(viewer, gl, now, viewer.waited);
    viewer.waited = 0;
    // To the end of the row: where a frame isn't enough for all, each has its turn.
    shown.delete(viewer);
    shown.add(viewer);
  }
}

/** A new size means a new buffer, so the renderer has one that holds the largest canvas, and keeps it. */
function fitLargest(gl: WebGLRenderer): void {
  let [width, height] = [1, 1];
  for (const { canvas } of shown) {
    width = Math.max(width, canvas.width);
    height = Math.max(height, canvas.height);
  }
  const buffer = gl.domElement;
  if (width !== buffer.width || height !== buffer.height) gl.setSize(width, height, false);
}

function draw(viewer: MannequinViewer, gl: WebGLRenderer, now: number, seconds: number): void {
  const { canvas, ctx, scene, camera, model, mixer, action, show } = viewer;
  if (!model || !mixer) return;
  if (!show.loop && action && !action.isRunning()) {
    viewer.ended ??= now;
    if (now - viewer.ended > HOLD_MS) play(viewer);
  }
  mixer.update(show.still ? 0 : seconds);
  model.rotation.y = MathUtils.degToRad(show.turn);

  const { width, height } = canvas;
  if (width === 0 || height === 0) return;
  if (camera.aspect !== width / height) {
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
  }
  const top = gl.domElement.height - height; // WebGL counts from the bottom
  gl.setViewport(0, top, width, height);
  gl.setScissor(0, top, width, height);
  gl.render(scene, camera);
  ctx.clearRect(0, 0, width, height);
  ctx.drawImage(gl.domElement, 0, 0, width, height, 0, 0, width, height);
}

/** An own move, read once for all viewers. A move that can't be read is asked for again the next time. */
function ownClip(id: string): Promise<AnimationClip | null> | null {
  if (!isOwnMove(id)) return null;
  const known = ownClips.get(id);
  if (known) {
    keep(id, known);
    return Promise.resolve(known);
  }
  const reading = readingClips.get(id) ?? readClip(id).finally(() => readingClips.delete(id));
  readingClips.set(id, reading);
  return reading;
}

function keep(id: string, clip: AnimationClip): void {
  ownClips.delete(id);
  ownClips.set(id, clip);
  for (const [oldest] of ownClips) {
    if (ownClips.size <= OWN_CLIPS_KEPT) break;
    ownClips.delete(oldest);
  }
}

async function readClip(id: string): Promise<AnimationClip | null> {
  try {
    const bytes = await plumora.motions.clip(id);
    const { gltf, bin } = readGlb(bytes ?? new Uint8Array());
    const animation = animationOf(gltf, ownMoveInfo(id));
    if (!animation) return null;
    const clip = clipOf(motionFromGltf(gltf, bin, animation, { name: id, about: "", loop: false }));
    keep(id, clip);
    return clip;
  } catch {
    return null; // its pack is out of reach or holds something else: the mannequin stands still
  }
}

/**
 * The bones are aimed by where the motion's joints are. Its own turns would only fit the skeleton that it was made with,
 * whose bones may have other axes under the same names.
 */
function clipOf(motion: Parameters<typeof boneMotion>[0] & { name: string; fps: number }): AnimationClip {
  const times = motion.frames.map((_, frame) => frame / motion.fps);
  const tracks = boneMotion(motion).flatMap(({ joint, places, turns }) => {
    const bone = PropertyBinding.sanitizeNodeName(MANNEQUIN_BONES[joint]); // as the loader names it
    return [
      new VectorKeyframeTrack(`${bone}.position`, times, places.flat()),
      new QuaternionKeyframeTrack(`${bone}.quaternion`, times, turns.flat()),
    ];
  });
  return new AnimationClip(motion.name, -1, tracks);
}
