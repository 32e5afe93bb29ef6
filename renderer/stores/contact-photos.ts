/** The photos of contacts. All avatars share one list of who has a photo. */
import { useEffect, useState } from "react";
import { create } from "zustand";
import { bridge } from "../api/forward.ts";
import { resetWithSession, thisSession, whenSessionEnds } from "../api/this-session.ts";
import { cropContactPhoto } from "../ui/media.ts";

interface PhotoState {
  /** The file of each photo, by contact id. */
  photos: Readonly<Record<string, string | undefined>>;
  loadedAt: number;
}

export const useContactPhotoStore = create<PhotoState>()(() => ({
  photos: {},
  loadedAt: Number.NEGATIVE_INFINITY,
}));
resetWithSession(useContactPhotoStore);

const MAX_AGE_MS = 2 * 60_000;

async function loadContactPhotos(): Promise<void> {
  if (performance.now() - useContactPhotoStore.getState().loadedAt < MAX_AGE_MS) return;
  // Set before the request, so that not every avatar asks again after an error.
  useContactPhotoStore.setState({ loadedAt: performance.now() });
  const current = thisSession();
  const reply = await bridge.contactPhotos.list().catch(() => null);
  if (reply && current()) useContactPhotoStore.setState({ photos: reply.photos });
}

/** Call after a merge or the like, which can move photos to another contact. */
export function reloadContactPhotos(): void {
  useContactPhotoStore.setState({ loadedAt: Number.NEGATIVE_INFINITY });
  void loadContactPhotos();
}

const pictures = new Map<string, Promise<string>>();
whenSessionEnds(() => pictures.clear());

function loadPicture(fileId: string): Promise<string> {
  const known = pictures.get(fileId);
  if (known) return known;
  const picture = bridge.recordFiles.image(fileId, "view");
  pictures.set(fileId, picture);
  picture.catch(() => pictures.delete(fileId));
  return picture;
}

export function useContactPhotoFileId(contactId: string | undefined): string | null {
  useEffect(() => {
    if (contactId) void loadContactPhotos();
  }, [contactId]);
  return useContactPhotoStore(({ photos }) => (contactId && photos[contactId]) || null);
}

export function useContactPhotoUrl(contactId: string | undefined): string | null {
  const fileId = useContactPhotoFileId(contactId);
  const [shown, setShown] = useState<{ fileId: string; url: string } | null>(null);
  useEffect(() => {
    if (!fileId) return;
    let isCurrent = true;
    loadPicture(fileId).then(
      (url) => isCurrent && setShown({ fileId, url }),
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [fileId]);
  return shown && shown.fileId === fileId ? shown.url : null;
}

export async function saveContactPhoto(contactId: string, file: Blob): Promise<void> {
  let picture: string;
  try {
    picture = await cropContactPhoto(file);
  } catch {
    throw new Error("That picture can't be opened here. Try a JPEG or PNG copy of it.");
  }
  const { file_id } = await bridge.contactPhotos.set(contactId, picture);
  pictures.set(file_id, Promise.resolve(picture));
  changePhoto(contactId, file_id);
}

/** Uses a picture from the record's files, cropped like any other. */
export async function setContactPhotoFromFile(contactId: string, fileId: string): Promise<void> {
  const bytes = await bridge.recordFiles.bytes(fileId);
  await saveContactPhoto(contactId, new Blob([new Uint8Array(bytes)]));
}

export async function removeContactPhoto(contactId: string): Promise<void> {
  await bridge.contactPhotos.remove(contactId);
  changePhoto(contactId, undefined);
}

const changePhoto = (contactId: string, fileId: string | undefined) =>
  useContactPhotoStore.setState(({ photos }) => ({ photos: { ...photos, [contactId]: fileId } }));
