/** What the desktop and the account service tell each other about the files of records and the photos of contacts. */

export const FILE_OWNERS = ["contact", "company", "deal"] as const;
export type FileOwner = (typeof FILE_OWNERS)[number];

export interface RecordFile {
  id: string;
  /** With its extension. */
  name: string;
  content_type: string;
  size_bytes: number;
  created_at: string;
  /** Of a kind that a page can show. */
  is_picture: boolean;
  is_video: boolean;
}

export interface RecordFilesReply {
  /** The newest first. */
  files: RecordFile[];
  /** By all files of the account. */
  used_bytes: number;
  quota_bytes: number;
}

export interface RecordFileReply {
  file: RecordFile;
}

/** Contents travel as base64, with or without the head of a data URL. */
export interface RecordFileBody {
  entity_type: FileOwner;
  entity_id: string;
  name: string;
  content_type?: string;
  data_b64: string;
  /** A small picture of it. */
  thumb_b64?: string;
}

/** By the ids of the contacts; each file is shown by `/record-files/<id>/view`. */
export interface ContactPhotosReply {
  photos: Record<string, string>;
}

export interface ContactPhotoReply {
  file_id: string;
}
