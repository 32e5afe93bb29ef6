/** Files of records, and photos of contacts. */

export const FILE_OWNERS = ["contact", "company", "deal"] as const;
export type FileOwner = (typeof FILE_OWNERS)[number];

export interface RecordFile {
  id: string;
  /** Includes the extension. */
  name: string;
  content_type: string;
  size_bytes: number;
  created_at: string;
  /** Whether a page can show the picture. */
  is_picture: boolean;
  is_video: boolean;
}

export interface RecordFilesReply {
  /** Newest first. */
  files: RecordFile[];
  used_bytes: number;
  quota_bytes: number;
}

export interface RecordFileReply {
  file: RecordFile;
}

/** A file as base64, with or without the prefix of a data URL. */
export interface RecordFileBody {
  entity_type: FileOwner;
  entity_id: string;
  name: string;
  content_type?: string;
  data_b64: string;
  thumb_b64?: string;
}

/** File ids by contact id. `/record-files/<id>/view` shows a file. */
export interface ContactPhotosReply {
  photos: Record<string, string>;
}

export interface ContactPhotoReply {
  file_id: string;
}
