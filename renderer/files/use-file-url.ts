/** The address from which a file's picture or video shows. */
import { useEffect, useState } from "react";
import type { RecordFile } from "../../domain/api/files.ts";
import { apiClient } from "../api/client.ts";

type Kind = "thumb" | "view" | "video";

interface FileUrl {
  url: string | null;
  failed: boolean;
}

const NOTHING: FileUrl = { url: null, failed: false };

/** Asked for once `wanted`; the memory of a video is given back when it no longer shows. */
export function useRecordFileUrl(file: RecordFile, kind: Kind, wanted = true): FileUrl {
  const { id, content_type } = file;
  const [state, setState] = useState(NOTHING);
  useEffect(() => {
    if (!wanted) return;
    let current = true;
    let own: string | null = null;
    async function load(): Promise<string> {
      if (kind !== "video") return apiClient.recordFiles.image(id, kind);
      const bytes = await apiClient.recordFiles.bytes(id);
      own = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: content_type }));
      if (!current) URL.revokeObjectURL(own);
      return own;
    }
    setState(NOTHING);
    load().then(
      (url) => current && setState({ url, failed: false }),
      () => current && setState({ url: null, failed: true }),
    );
    return () => {
      current = false;
      if (own) URL.revokeObjectURL(own);
    };
  }, [id, content_type, kind, wanted]);
  return state;
}
