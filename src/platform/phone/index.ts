import { App } from '@capacitor/app'
import { pressBack } from '../back-key'
import { bluetooth } from '../bluetooth'
import { credentials } from '../credentials'
import { pictures } from '../pictures'
import { runtime } from '../runtime'
import { phoneBluetooth } from './bluetooth'
import { phoneCredentials } from './credentials'
import { phonePictures } from './pictures'
import { phoneRuntime } from './runtime'

/**
 * Replaces the browser's functions, for example for Bluetooth and pictures, with those of the phone. Dialling isn't replaced, nor is the
 * camera scanner, because the browser's scanner also works on phones without Google services.
 */
export function installNativeImplementations(): void {
  Object.assign(bluetooth, phoneBluetooth)
  Object.assign(credentials, phoneCredentials)
  Object.assign(pictures, phonePictures)
  Object.assign(runtime, phoneRuntime)
  void App.addListener('backButton', pressBack)
}
