/**
 * A control that is disabled while its work runs loses the focus, and who works by keyboard their place on the
 * page. It gets the focus back with the end of the work, unless the user has gone on meanwhile.
 */
export function keepFocusOfDisabled(): () => void {
  let left: HTMLElement | null = null;

  const observer = new MutationObserver((changes) => {
    const { activeElement } = document;
    // The browser takes the focus away only after this.
    if (activeElement instanceof HTMLElement && activeElement.matches(':disabled')) left = activeElement;
    else if (left && changes.some(({ target }) => target.contains(left)) && !left.matches(':disabled')) {
      if (left.isConnected && activeElement === document.body) left.focus();
      left = null;
    }
  });
  observer.observe(document, { subtree: true, attributeFilter: ['disabled'] });

  const goOn = (event: Event) => {
    if (!(event instanceof KeyboardEvent && event.repeat)) left = null;
  };
  addEventListener('keydown', goOn, true);
  addEventListener('pointerdown', goOn, true);
  return () => {
    observer.disconnect();
    removeEventListener('keydown', goOn, true);
    removeEventListener('pointerdown', goOn, true);
  };
}
