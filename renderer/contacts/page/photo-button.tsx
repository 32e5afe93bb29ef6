/** Shows the photo of a contact, and adds, changes or removes it. */
import { Camera, Trash2 } from "lucide-react";
import { useRef, useState } from "react";
import { toast } from "sonner";
import type { Contact } from "../../../domain/api/contacts.ts";
import {
  removeContactPhoto,
  saveContactPhoto,
  useContactPhotoFileId,
} from "../../stores/contact-photos.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { classes } from "../../ui/classes.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { Menu } from "../../ui/menu.tsx";

export function ContactPhotoButton({ contact }: { contact: Contact }) {
  const { id, first_name, last_name, email } = contact;
  const hasPhoto = useContactPhotoFileId(id) !== null;
  const [busy, setBusy] = useState(false);
  const picker = useRef<HTMLInputElement>(null);
  const pick = () => picker.current?.click();

  async function run(work: Promise<void>, message: string | null, errorText: string) {
    setBusy(true);
    try {
      await work;
      if (message) toast(message);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, errorText));
    } finally {
      setBusy(false);
    }
  }

  const label = hasPhoto ? "Change or remove the photo" : "Add a photo";
  const button = (
    <button
      type="button"
      aria-label={label}
      title={label}
      disabled={busy}
      onClick={hasPhoto ? undefined : pick}
      className="group relative shrink-0 rounded-full"
    >
      <Avatar
        size="lg"
        contactId={id}
        firstName={first_name || (last_name ? "" : email)}
        lastName={last_name}
      />
      <span
        className={classes(
          "absolute inset-0 flex items-center justify-center rounded-full bg-black/45 text-white opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100",
          busy && "animate-breathe opacity-100",
        )}
      >
        <Camera size={17} />
      </span>
    </button>
  );
  return (
    <>
      {hasPhoto ? (
        <Menu
          trigger={button}
          items={[
            { label: "Change photo", icon: Camera, onClick: pick },
            {
              label: "Remove photo",
              icon: Trash2,
              danger: true,
              onClick: () => run(removeContactPhoto(id), null, "The photo could not be removed"),
            },
          ]}
        />
      ) : (
        button
      )}
      <input
        ref={picker}
        type="file"
        accept="image/*"
        aria-label="Photo"
        className="hidden"
        onChange={async ({ target }) => {
          const [file] = target.files ?? [];
          if (file) {
            await run(saveContactPhoto(id, file), "Photo saved", "The photo could not be saved");
          }
          target.value = "";
        }}
      />
    </>
  );
}
