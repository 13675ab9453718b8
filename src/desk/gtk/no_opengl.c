// An OpenGL driver that can't draw anything, for the engine's processes, which crash if they find no driver.
// Without a graphics processor, the system's own driver contains a compiler, which is slow to load.
#include <glvnd/libeglabi.h>
#include <string.h>

static EGLBoolean initialize(EGLDisplay display, EGLint* major, EGLint* minor) {
  (void)display;
  if (major) *major = 1;
  if (minor) *minor = 5;
  return EGL_TRUE;
}

static const char* query_string(EGLDisplay display, EGLint name) {
  (void)display;
  return name == EGL_VERSION ? "1.5" : "";
}

static EGLint last_error(void) { return EGL_BAD_ALLOC; }

/// Stands in for all functions that create or find something: the result means none, false or null.
static void* refuse(void) { return NULL; }

static void* function(const char* name) {
  if (!strcmp(name, "eglInitialize")) return (void*)initialize;
  if (!strcmp(name, "eglQueryString")) return (void*)query_string;
  if (!strcmp(name, "eglGetError")) return (void*)last_error;
  return strncmp(name, "egl", 3) ? NULL : (void*)refuse;
}

static EGLDisplay display(EGLenum platform, void* native, const EGLAttrib* attributes) {
  (void)platform, (void)native, (void)attributes;
  static char only_one;
  return &only_one;
}

static const char* vendor_string(int name) {
  return name == __EGL_VENDOR_STRING_PLATFORM_EXTENSIONS ? "EGL_EXT_platform_base EGL_MESA_platform_surfaceless"
                                                         : NULL;
}

static EGLBoolean supports(EGLenum api) { return api == EGL_OPENGL_ES_API || api == EGL_OPENGL_API; }
static void* no_dispatch(const char* name) { return (void)name, NULL; }
static void no_index(const char* name, int index) { (void)name, (void)index; }

EGLBoolean __egl_Main(uint32_t version, const __EGLapiExports* theirs, __EGLvendorInfo* vendor,
                      __EGLapiImports* ours) {
  (void)theirs, (void)vendor;
  if (EGL_VENDOR_ABI_GET_MAJOR_VERSION(version) != EGL_VENDOR_ABI_MAJOR_VERSION) return EGL_FALSE;
  ours->getPlatformDisplay = display;
  ours->getSupportsAPI = supports;
  ours->getVendorString = vendor_string;
  ours->getProcAddress = function;
  ours->getDispatchAddress = no_dispatch;
  ours->setDispatchIndex = no_index;
  return EGL_TRUE;
}
