for (const button of document.querySelectorAll("button")) {
  button.addEventListener("click", () => window.open(button.dataset.url, "_blank"));
}
window.Zorbel?.setUserLoggedIn?.(false);
