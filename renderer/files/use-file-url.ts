import { useEffect, useState } from "react";
import type { RecordFile } from "../../domain/api/files.ts";
import { apiClient } from "../api/client.ts";

type Kind = "thumb" | "view" | "video";

interface FileUrl {
  url: string | null;
  failed: boolean;
}

const NOTHING: FileUrl = { url: null, failed: false };

/** Loads once `wanted` is true. Frees the memory of a video when it is no longer shown. */
export function useRecordFileUrl(file: RecordFile, kind: Kind, wanted = true): FileUrl {
  const { id, content_type } = file;
  const [state, setState] = useState(NOTHING);
  useEffect(() => {
    if (!wanted) return;
    let isCurrent = true;
    let videoUrl: string | null = null;
    async function load(): Promise<string> {
      if (kind !== "video") return apiClient.recordFiles.image(id, kind);
      const bytes = await apiClient.recordFiles.bytes(id);
      videoUrl = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: content_type }));
      if (!isCurrent) URL.revokeObjectURL(videoUrl);
      return videoUrl;
    }
    setState(NOTHING);
    load().then(
      (url) => isCurrent && setState({ url, failed: false }),
      () => isCurrent && setState({ url: null, failed: true }),
    );
    return () => {
      isCurrent = false;
      if (videoUrl) URL.revokeObjectURL(videoUrl);
    };
  }, [id, content_type, kind, wanted]);
  return state;
}
