/** Shrinks pictures before the upload, and makes thumbnails of pictures and videos. */

/** A file that is ready for the upload. */
export interface PreparedFile {
  name: string;
  contentType: string;
  blob: Blob;
  /** A small JPEG as a data URL. */
  thumbDataUrl?: string;
  /** The browser can't draw it, so the window shows only its name. */
  pictureNotShown?: true;
}

const THUMB = { side: 360, quality: 0.72 };
const PICTURE = { side: 2_400, quality: 0.85 };
const PHOTO = { side: 256, quality: 0.86 };
const MAX_UNCHANGED_BYTES = 1.5 * 1024 * 1024;

const DISPLAYABLE = ["image/jpeg", "image/png", "image/webp", "image/gif"];
const VIDEOS = ["video/mp4", "video/webm", "video/quicktime"];

/** For files that come without a type. */
const EXTENSION_CONTENT_TYPES: Record<string, string | undefined> = {
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  jfif: "image/jpeg",
  png: "image/png",
  webp: "image/webp",
  gif: "image/gif",
  heic: "image/heic",
  heif: "image/heif",
  avif: "image/avif",
  bmp: "image/bmp",
  tif: "image/tiff",
  tiff: "image/tiff",
  mp4: "video/mp4",
  m4v: "video/mp4",
  webm: "video/webm",
  mov: "video/quicktime",
};

const UNKNOWN = "application/octet-stream";

export function guessContentType({ name, type }: Pick<File, "name" | "type">): string {
  if (type && type !== UNKNOWN) return type;
  const extension = /\.([a-z0-9]{1,5})$/i.exec(name)?.[1]?.toLowerCase() ?? "";
  return EXTENSION_CONTENT_TYPES[extension] ?? UNKNOWN;
}

export const stripExtension = (name: string): string => name.replace(/\.[a-z0-9]{1,8}$/i, "");

/** Pasted pictures are all called "image.png" or the like, so name them by the time. */
function photoFileName(name: string, now = new Date()): string {
  const extension = /^image\.(jpe?g|png|hei[cf])$/i.exec(name)?.[1]?.toLowerCase();
  if (!extension) return name;
  const two = (part: number) => String(part).padStart(2, "0");
  const day = `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}`;
  return `Photo ${day} ${two(now.getHours())}.${two(now.getMinutes())}.${extension}`;
}

/** Keeps pictures that the browser can't draw as they are: other programs may open them. */
export async function prepareAttachment(file: File): Promise<PreparedFile> {
  const name = photoFileName(file.name);
  const contentType = guessContentType(file).toLowerCase();
  const unchanged = { name, contentType, blob: file };
  if (VIDEOS.includes(contentType)) {
    return { ...unchanged, thumbDataUrl: await captureVideoThumbnail(file) };
  }
  if (!/^image\/(?!svg|gif)/.test(contentType)) return unchanged;
  const canDisplay = DISPLAYABLE.includes(contentType);
  try {
    const picture = await createImageBitmap(file);
    try {
      const thumbDataUrl = await encoded(picture, THUMB);
      const isSmall = file.size <= MAX_UNCHANGED_BYTES && longerSide(picture) <= PICTURE.side;
      if (canDisplay && isSmall) return { ...unchanged, thumbDataUrl };
      const blob = await drawJpeg(picture, PICTURE);
      if (canDisplay && blob.size >= file.size) return { ...unchanged, thumbDataUrl };
      const jpegName = `${stripExtension(name)}.jpg`;
      return { name: jpegName, contentType: "image/jpeg", blob, thumbDataUrl };
    } finally {
      picture.close();
    }
  } catch {
    return canDisplay ? unchanged : { ...unchanged, pictureNotShown: true };
  }
}

/** A square for an avatar, from a little above the middle, where faces usually are. */
export async function cropContactPhoto(file: Blob): Promise<string> {
  const picture = await createImageBitmap(file);
  const side = Math.min(picture.width, picture.height);
  const left = Math.round((picture.width - side) / 2);
  const top = Math.round((picture.height - side) / 4);
  const square = await createImageBitmap(picture, left, top, side, side);
  picture.close();
  try {
    return await encoded(square, PHOTO);
  } finally {
    square.close();
  }
}

interface Limits {
  side: number;
  quality: number;
}

type Drawn = ImageBitmap | HTMLVideoElement;

const sizeOf = (source: Drawn) =>
  source instanceof HTMLVideoElement
    ? { width: source.videoWidth, height: source.videoHeight }
    : { width: source.width, height: source.height };

const longerSide = ({ width, height }: { width: number; height: number }) =>
  Math.max(width, height);

export function fitWithin(width: number, height: number, limit: number) {
  const scale = Math.min(1, limit / Math.max(width, height, 1));
  const fitted = (side: number) => Math.max(1, Math.round(side * scale));
  return scale === 1 ? { width, height } : { width: fitted(width), height: fitted(height) };
}

export function drawJpeg(source: Drawn, { side, quality }: Limits): Promise<Blob> {
  const size = sizeOf(source);
  const { width, height } = fitWithin(size.width, size.height, side);
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (!context || width === 0) throw new Error("There is nothing to draw.");
  context.fillStyle = "white";
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = "high";
  context.drawImage(source, 0, 0, width, height);
  return canvas.convertToBlob({ type: "image/jpeg", quality });
}

const encoded = async (source: Drawn, limits: Limits) =>
  readFileAsDataUrl(await drawJpeg(source, limits));

export function readFileAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error("Could not read the file"));
    reader.readAsDataURL(blob);
  });
}

/** The current frame, or undefined if it can't be drawn. */
export const videoFrameThumbnail = (video: HTMLVideoElement): Promise<string | undefined> =>
  encoded(video, THUMB).catch(() => undefined);

const FIRST_FRAME_TIMEOUT_MS = 8_000;
const SEEK_TIMEOUT_MS = 4_000;

async function captureVideoThumbnail(file: File): Promise<string | undefined> {
  const video = document.createElement("video");
  const address = URL.createObjectURL(file);
  const waitFor = (name: string, timeoutMs: number) =>
    new Promise<void>((resolve, reject) => {
      video.addEventListener(name, () => resolve(), { once: true });
      video.addEventListener("error", () => reject(new Error("It can't be played.")));
      setTimeout(() => reject(new Error("It takes too long.")), timeoutMs);
    });
  try {
    Object.assign(video, { muted: true, playsInline: true, preload: "auto", src: address });
    await waitFor("loadeddata", FIRST_FRAME_TIMEOUT_MS);
    const at = thumbnailTime(video);
    if (at > 0) {
      video.currentTime = at;
      await waitFor("seeked", SEEK_TIMEOUT_MS).catch(() => {});
    }
    return await videoFrameThumbnail(video);
  } catch {
    return undefined;
  } finally {
    video.removeAttribute("src");
    URL.revokeObjectURL(address);
  }
}

/** In seconds. Not the start, because many videos begin dark. */
export const thumbnailTime = ({ duration }: HTMLVideoElement): number =>
  Number.isFinite(duration) ? Math.min(1, duration / 2) : 0;
