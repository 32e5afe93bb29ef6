/** The pictures of a text that is being written: made ready and uploaded one after another. */
import { useRef, useState } from "react";
import { apiClient } from "../../api/client.ts";
import { usePhoneNumbers } from "../../records/messages/sms-status.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { isNorthAmerican } from "./country.ts";
import { pictureLimit, prepareMmsPicture } from "./prepare.ts";

const MMS_COUNTRY_ERROR = "Pictures can only be sent to and from US and Canadian numbers.";

interface PictureItem {
  key: string;
  name: string;
  previewUrl: string;
  size: number;
  /** None while it is uploading. */
  mediaId?: string;
}

export interface SmsPictures {
  items: readonly PictureItem[];
  /** Of those uploaded. */
  mediaIds: string[];
  uploading: boolean;
  error: string | null;
  /** Why no picture can go to or from these numbers. */
  blockedReason: string | null;
  addFiles: (files: readonly File[]) => Promise<void>;
  remove: (key: string) => void;
}

export function useSmsPictures(
  toPhone: string | null,
  /** Else the default number. */
  fromNumberId: string | null | undefined,
): SmsPictures {
  const numbers = usePhoneNumbers() ?? [];
  const from =
    numbers.find(({ id }) => id === fromNumberId) ??
    numbers.find(({ is_default }) => is_default) ??
    numbers[0];
  const isAbroad = [toPhone, from?.phone_number].some((phone) => phone && !isNorthAmerican(phone));
  const blockedReason = isAbroad ? MMS_COUNTRY_ERROR : null;

  const [items, setItems] = useState<readonly PictureItem[]>([]);
  const [inProgress, setInProgress] = useState(0);
  const [error, setError] = useState<string | null>(null);
  // Uploads end long after the drawing they began in: all of them work on one list.
  const current = useRef(items);
  const change = (next: readonly PictureItem[]) => {
    current.current = next;
    setItems(next);
  };
  const drop = (key: string) => change(current.current.filter((one) => one.key !== key));

  async function add(file: File) {
    const key = crypto.randomUUID();
    const { dataB64, mime, ...picture } = await prepareMmsPicture(file);
    const limit = pictureLimit(
      current.current.map(({ size }) => size),
      picture.size,
    );
    if (limit) throw new Error(limit);
    change([...current.current, { key, ...picture }]);
    try {
      const reply = await apiClient.sms.uploadMedia({
        data_b64: dataB64,
        mime,
        original_filename: picture.name,
      });
      if (!reply.ok) throw new Error(reply.message);
      const { media_id: mediaId, size } = reply;
      change(
        current.current.map((one) =>
          one.key === key ? { ...one, mediaId, size: size || one.size } : one,
        ),
      );
    } catch (failure) {
      drop(key);
      throw failure;
    }
  }

  async function addFiles(files: readonly File[]) {
    if (blockedReason) return setError(blockedReason);
    setError(null);
    for (const file of files) {
      const limit = pictureLimit(
        current.current.map(() => 0),
        0,
      );
      if (limit) return setError(limit);
      setInProgress((count) => count + 1);
      try {
        await add(file);
      } catch (failure) {
        setError(cleanErrorMessage(failure, "Could not add the picture."));
      } finally {
        setInProgress((count) => count - 1);
      }
    }
  }

  return {
    items,
    mediaIds: items.flatMap(({ mediaId }) => mediaId ?? []),
    uploading: inProgress > 0,
    error,
    blockedReason,
    addFiles,
    remove(key) {
      drop(key);
      setError(null);
    },
  };
}
