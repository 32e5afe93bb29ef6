// Sends a form without leaving the page, so that it stays where another site has put it. Without this script it is sent
// as any other form. Visitors come with phones that are a few years old, so it keeps to what these know.

const main = document.querySelector("main.form");
const form = main.querySelector("form");
const find = (name) => main.querySelector(`[data-part="${name}"]`);

if (window !== top) document.documentElement.dataset.framed = "";
if (form) {
  const button = form.querySelector("button.main");
  const label = button.textContent;
  const rest = () => {
    button.disabled = false;
    button.textContent = label;
  };
  // Browsers keep the page as it was left, also when it had sent somebody on.
  addEventListener("pageshow", rest);

  form.onsubmit = async (event) => {
    event.preventDefault();
    button.disabled = true;
    button.textContent = "Sending…";
    find("problem").hidden = true;
    try {
      const reply = await fetch(location.href, {
        method: "POST",
        headers: { accept: "application/json" },
        body: new URLSearchParams(new FormData(form)),
      });
      const told = await reply.json();
      if (told.redirect) {
        top.location.href = told.redirect;
        return;
      }
      if (told.thanks) {
        const height = main.offsetHeight;
        main.innerHTML = told.thanks;
        main.style.minHeight = `${height}px`;
        main.firstElementChild.focus();
        return;
      }
      if (told.opened) form.elements.page_opened.value = told.opened;
      const faults = told.faults || {};
      // A question that was added since stands on a new page only, which comes with what was filled in.
      if (Object.keys(faults).some((name) => !form.elements.namedItem(name))) return form.submit();
      showFaults(faults);
      if (!told.faults) complain(told.message);
    } catch {
      complain("This could not be sent. Check your connection and try again.");
    }
    rest();
  };

  form.oninput = ({ target }) => {
    if (target.name) showFault(target.name, "");
  };
}

function showFaults(faults) {
  for (const place of main.querySelectorAll("[data-fault]")) {
    showFault(place.dataset.fault, faults[place.dataset.fault] || "");
  }
  const first = main.querySelector("[aria-invalid]");
  if (first) first.focus();
}

function showFault(name, text) {
  for (const field of form.elements) {
    if (field.name !== name) continue;
    if (text) field.setAttribute("aria-invalid", "true");
    else field.removeAttribute("aria-invalid");
  }
  for (const place of main.querySelectorAll("[data-fault]")) {
    if (place.dataset.fault !== name) continue;
    place.textContent = text;
    place.hidden = !text;
  }
}

function complain(text) {
  const problem = find("problem");
  problem.textContent = text;
  problem.hidden = false;
}
