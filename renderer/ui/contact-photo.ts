/** Loads the photos of avatars. This folder doesn't know the API, so `app/main.tsx` sets the hook. */

type UsePhoto = (contactId: string | undefined) => string | null;

let usePhoto: UsePhoto = () => null;

export const setContactPhotos = (hook: UsePhoto): void => {
  usePhoto = hook;
};

/** Returns a data URL, or null if there is no photo or it is still loading. */
export const useContactPhoto: UsePhoto = (contactId) => usePhoto(contactId);
