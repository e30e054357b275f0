import './fonts.css';
import './tokens.css';
import './base.css';
import './popup.css';

export { default as AppIcon } from '../components/AppIcon.vue';
export { default as UiButton } from './UiButton.vue';
export { default as UiDialog } from './UiDialog.vue';
export { default as UiSelect } from './UiSelect.vue';
export { default as UiSlider } from './UiSlider.vue';
export { default as UiSpinner } from './UiSpinner.vue';
export { setLook, type Look } from './look';
export { showToast, hideToast, type ToastOptions } from './toast';
