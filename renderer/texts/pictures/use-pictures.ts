/** The pictures of an unsent message are resized and uploaded one after the other. */
import { useRef, useState } from "react";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { isNorthAmerican } from "./country.ts";
import { pictureLimit, prepareMmsPicture } from "./prepare.ts";

const MMS_COUNTRY_ERROR = "Pictures can only be sent to and from US and Canadian numbers.";

interface PictureItem {
  key: string;
  name: string;
  previewUrl: string;
  size: number;
  /** Missing until the upload is complete. */
  mediaId?: string;
}

export interface SmsPictures {
  items: readonly PictureItem[];
  mediaIds: string[];
  uploading: boolean;
  error: string | null;
  blockedReason: string | null;
  addFiles: (files: readonly File[]) => Promise<void>;
  remove: (key: string) => void;
}

export function useSmsPictures(toPhone: string | null, fromPhone: string | undefined): SmsPictures {
  const isAbroad = [toPhone, fromPhone].some((phone) => phone && !isNorthAmerican(phone));
  const blockedReason = isAbroad ? MMS_COUNTRY_ERROR : null;

  const [items, setItems] = useState<readonly PictureItem[]>([]);
  const [inProgress, setInProgress] = useState(0);
  const [error, setError] = useState<string | null>(null);
  // An upload may end many renders later. By then, `items` of its own render is old, so all uploads use this ref.
  const latestItems = useRef(items);
  const change = (next: readonly PictureItem[]) => {
    latestItems.current = next;
    setItems(next);
  };
  const removeItem = (key: string) =>
    change(latestItems.current.filter((item) => item.key !== key));

  async function add(file: File) {
    const key = crypto.randomUUID();
    const { dataB64, mime, ...picture } = await prepareMmsPicture(file);
    const limit = pictureLimit(
      latestItems.current.map(({ size }) => size),
      picture.size,
    );
    if (limit) throw new Error(limit);
    change([...latestItems.current, { key, ...picture }]);
    try {
      const reply = await apiClient.sms.uploadMedia({
        data_b64: dataB64,
        mime,
        original_filename: picture.name,
      });
      if (!reply.ok) throw new Error(reply.message);
      const { media_id: mediaId, size } = reply;
      change(
        latestItems.current.map((item) =>
          item.key === key ? { ...item, mediaId, size: size || item.size } : item,
        ),
      );
    } catch (failure) {
      removeItem(key);
      throw failure;
    }
  }

  async function addFiles(files: readonly File[]) {
    if (blockedReason) return setError(blockedReason);
    setError(null);
    for (const file of files) {
      const limit = pictureLimit(
        latestItems.current.map(() => 0),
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
      removeItem(key);
      setError(null);
    },
  };
}
