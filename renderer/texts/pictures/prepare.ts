import {
  drawJpeg,
  fitWithin,
  guessContentType,
  readFileAsDataUrl,
  stripExtension,
} from "../../ui/media.ts";

export const MMS_MAX_PICTURES = 3;
/** The limit for a single picture, and for all pictures of a message together. */
export const MMS_MAX_TOTAL_BYTES = 5 * 1024 * 1024;
/** Smaller pictures are sent unchanged. */
const MMS_SEND_AS_IS_BYTES = 600 * 1024;
const MMS_MAX_SIDE_PX = 1600;
const MMS_JPEG_QUALITY = 0.8;
export const MMS_PICTURE_TYPES: readonly string[] = ["image/jpeg", "image/png", "image/gif"];
const MMS_TYPE_ERROR = "Pictures in texts can be JPG, PNG or GIF.";

export interface PreparedPicture {
  name: string;
  mime: string;
  dataB64: string;
  size: number;
  /** A data URL. */
  previewUrl: string;
}

export async function prepareMmsPicture(file: File): Promise<PreparedPicture> {
  const mime = guessContentType(file).toLowerCase();
  const isPlain = MMS_PICTURE_TYPES.includes(mime);
  const fits = file.size <= MMS_MAX_TOTAL_BYTES;
  if (!mime.startsWith("image/") || mime.includes("svg")) throw new Error(MMS_TYPE_ERROR);
  // Drawing a GIF again would remove its animation.
  if (mime === "image/gif") {
    if (fits) return toPrepared(file, file.name, mime);
    throw new Error("That GIF is over 5 MB. Pictures in texts can be 5 MB at most.");
  }
  const picture = await createImageBitmap(file).catch(() => null);
  if (!picture) {
    if (isPlain && fits) return toPrepared(file, file.name, mime);
    throw new Error(MMS_TYPE_ERROR);
  }
  try {
    const fitted = fitWithin(picture.width, picture.height, MMS_MAX_SIDE_PX);
    const isSmall = file.size <= MMS_SEND_AS_IS_BYTES && fitted.width === picture.width;
    if (isPlain && isSmall) return await toPrepared(file, file.name, mime);
    const jpeg = await drawJpeg(picture, { side: MMS_MAX_SIDE_PX, quality: MMS_JPEG_QUALITY });
    return await toPrepared(jpeg, `${stripExtension(file.name) || "Picture"}.jpg`, "image/jpeg");
  } finally {
    picture.close();
  }
}

async function toPrepared(bytes: Blob, name: string, mime: string): Promise<PreparedPicture> {
  const previewUrl = await readFileAsDataUrl(bytes);
  const dataB64 = previewUrl.slice(previewUrl.indexOf(",") + 1);
  return { name, mime, dataB64, size: bytes.size, previewUrl };
}

/** Returns why a message with pictures of these sizes can't take the next one. */
export function pictureLimit(sizes: readonly number[], nextSize: number): string | null {
  if (sizes.length >= MMS_MAX_PICTURES) return "A text can carry at most 3 pictures.";
  if (nextSize > MMS_MAX_TOTAL_BYTES) return "That picture is over 5 MB, even made smaller.";
  const total = sizes.reduce((sum, size) => sum + size, nextSize);
  return total > MMS_MAX_TOTAL_BYTES
    ? "The pictures in one text can add up to 5 MB at most."
    : null;
}
