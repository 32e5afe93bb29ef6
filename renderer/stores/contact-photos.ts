/** Which contacts have a photo, and the pictures. One index serves every avatar of the app. */
import { useEffect, useState } from "react";
import { create } from "zustand";
import { bridge } from "../api/forward.ts";
import { forgetWithSession, thisSession, whenSessionEnds } from "../api/this-session.ts";
import { cropContactPhoto } from "../ui/media.ts";

interface PhotoState {
  /** By the ids of the contacts, the files of their photos. */
  photos: Readonly<Record<string, string | undefined>>;
  loadedAt: number;
}

export const useContactPhotoStore = create<PhotoState>()(() => ({
  photos: {},
  loadedAt: Number.NEGATIVE_INFINITY,
}));
forgetWithSession(useContactPhotoStore);

const FRESH = 2 * 60_000;

async function loadContactPhotos(): Promise<void> {
  if (performance.now() - useContactPhotoStore.getState().loadedAt < FRESH) return;
  // Also when it fails: avatars are many, and none should ask again at once.
  useContactPhotoStore.setState({ loadedAt: performance.now() });
  const current = thisSession();
  const reply = await bridge.contactPhotos.list().catch(() => null);
  if (reply && current()) useContactPhotoStore.setState({ photos: reply.photos });
}

/** After a change that can have moved photos from one contact to another. */
export function readContactPhotosAgain(): void {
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
    let wanted = true;
    loadPicture(fileId).then(
      (url) => wanted && setShown({ fileId, url }),
      () => {},
    );
    return () => {
      wanted = false;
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

/** Takes the picture of a record's file, and crops it like any other. */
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
