/* The keywords of the command interface.
 *
 * A keyword is passed to a command as its token variable, for example qk_zbuffer,
 * or as its plain text, "zbuffer". The variables are set by Qv_Initialize. */
#ifndef QUIVEX_KEYWORDS_H
#define QUIVEX_KEYWORDS_H

#include "quivex/types.h"

/* In byte-wise order, which the library's search relies on. The first and the last entry
 * only bracket the table. */
/* clang-format off */
#define QUIVEX_KEYWORDS(K) \
  K(000_FIRST_KEYWORD) K(3dstudio) K(XYZ1) K(XYZ2) K(XYZ3) K(YIQ) K(a) K(abort) K(about) \
  K(active) K(add) K(all) K(allinside) K(alphachan) K(alphachansrc) K(ambient) K(ambientcolor) \
  K(angle) K(antialias) K(antialiasoverride) K(apexradius) K(area) K(attach) K(attenuation) \
  K(autocubenvmap) K(autocubenvmaps) K(automatic) K(autoreflectmap) K(autoreflectmaprendercount) \
  K(autoreflectmaps) K(axes) K(az) K(back) K(background) K(basealtitude) K(baseradius) \
  K(basevertex) K(bdfoverwrite) K(bdfsave) K(bessel) K(beta) K(beta2) K(bezier) K(bgfogged) \
  K(bgmisted) K(bias) K(bias0) K(bias1) K(bilinear) K(bitmasks) K(blinn) K(bmp) K(both) K(bottom) \
  K(boundingbox) K(box) K(branch) K(bump) K(bumpmapping) K(bumpu) K(bumpv) K(byinstancename) \
  K(byrayintersect) K(bysurfacename) K(bywindow) K(c3) K(calcnormals) K(camera) K(camview) \
  K(capped) K(cardinal) K(castsshadows) K(catrom) K(cbptr) K(ccw) K(centered) K(centervertex) \
  K(change) K(changed) K(cheap) K(childinstance) K(children) K(chromakeycolor) \
  K(chromakeytolerance) K(chrome) K(cleanup) K(clear) K(clearallsurfaces) K(clipping) \
  K(clockwise) K(close) K(closed) K(cmy) K(cob) K(color) K(color1) K(color2) K(color3) K(color4) \
  K(colorblend) K(colorblendmask) K(colormap) K(colorname) K(colorscheme) K(colorspace) \
  K(combine) K(compressmipmap) K(computeautoreflectmaps) K(computemap) K(cone) K(confirm) \
  K(contour) K(converttoip) K(coordsystem) K(copy) K(copysubset) K(create) K(cropwindow) \
  K(cubenvmapdisabledinst) K(cubic) K(cubicalenvmap) K(culling) K(cullingoverride) K(custom) \
  K(customcbptr) K(customparam1) K(customparam2) K(cutoff) K(cw) K(cylinder) K(cylindrical) \
  K(data) K(debug) K(decay) K(deferred) K(define) K(deletesubset) K(delta) K(depthmap) K(detach) \
  K(dgprle) K(diffuse) K(dimen) K(direction) K(disable) K(disabled) K(disabledinstance) K(disc) \
  K(displaygamma) K(distance) K(dither) K(dolly) K(down) K(dropoff) K(drtparams) K(dxf) K(e1) \
  K(e2) K(edge) K(edgecoeff) K(edgeexp) K(ellipsoid) K(enabled) K(end) K(entry) K(ewa) \
  K(ewaclamp) K(excludensci) K(execute) K(exponential) K(extrude) K(eye) K(eyerot) K(eyetrans) \
  K(facecoeff) K(faceopacity) K(faceselect) K(fakeshadow) K(farblend) K(fardistance) \
  K(fastwireframe) K(field) K(file) K(filename) K(filter) K(filteroverride) K(fix1) K(fix2) \
  K(fix3) K(fix4) K(flags) K(flat) K(flic) K(flipallnormals) K(flipnormalsinward) \
  K(flipnormalsoutward) K(focallength) K(fog) K(fogtype) K(formaspectratio) K(formmappingtype) \
  K(fractal) K(framebuffer) K(framecount) K(frequency) K(from) K(front) K(gaussian) K(gencyl) \
  K(generic) K(gif) K(gouraud) K(gradient) K(grayscale) K(groundcolor) K(group) K(headeronly) \
  K(height) K(help) K(hidden) K(hiddenras) K(hierarchymode) K(hls) K(horizbot) K(horizoncolor) \
  K(horizpos) K(horiztop) K(hsv) K(ibm) K(iff) K(ignorebdfsaveflags) K(illumination) K(image) \
  K(imageaspectratio) K(imageinfo) K(imagequantize) K(imageresolution) K(images) K(import) K(in) \
  K(indexedpolygons) K(indexrefract) K(indiceoffset) K(indices) K(inherithiddenflag) \
  K(innerradius) K(instance) K(intensity) K(interior) K(invert) K(ior) K(iris) K(irisimg) \
  K(irispipe) K(jpeg) K(knot) K(leaf) K(left) K(length) K(light) K(lightoverride) K(line) \
  K(linear) K(lineclipping) K(linewidth) K(list) K(loadfromcubfile) K(localaxes) K(lookat) \
  K(lookfrom) K(lookup) K(lower) K(luminous) K(luminouscolor) K(masterobject) K(matrices) \
  K(matrix) K(matte) K(maxerrors) K(maxpolygons) K(metal) K(method) K(mininteriorarea) \
  K(minsamples) K(minsize) K(mipmap) K(mipmapblur) K(mipmaps) K(mist) K(mitchell) K(mix) K(mode) \
  K(model) K(modulate) K(modulatesrc) K(move) K(multiplier) K(multiprocessor) K(multiselect) \
  K(name) K(names) K(ndc) K(nearblend) K(neardistance) K(none) K(normal) K(notfound) \
  K(numchildren) K(numcolors) K(numinstances) K(numoctaves) K(numpolygons) K(numprimitives) \
  K(numsamples) K(numuctrlpnts) K(numvctrlpnts) K(numvertices) K(nurbpatch) K(object) \
  K(od_fn_clear) K(od_fn_close) K(od_fn_createinstance) K(od_fn_drawpolygon) K(od_fn_flush) \
  K(od_fn_initialize) K(od_fn_outencscanline) K(od_fn_outputscanline) K(od_fn_setbackgroundcolor) \
  K(od_fn_setcolormap) K(od_fn_setforegroundcolor) K(od_fn_setoptions) K(od_fn_setpixel) K(off) \
  K(offset) K(on) K(opacity) K(opened) K(opengl) K(option) K(optionstring) K(orbit) K(origin) \
  K(originoffset) K(orthographic) K(out) K(outerradius) K(outline) K(outputdriver) K(oversample) \
  K(overwrites) K(painters) K(pan) K(param1) K(param2) K(param3) K(param4) K(param5) K(param6) \
  K(params) K(parent) K(paroverride) K(passtochildren) K(patch) K(patches) K(path) K(pattern) \
  K(perspective) K(phong) K(pickinfo) K(pipe) K(point) K(pointsample) K(polyfile) K(polygon) \
  K(polywire) K(postagestamp) K(postmultiply) K(postscript) K(pov) K(preload) K(premultiply) \
  K(preprocess) K(previewmode) K(primitive) K(print) K(printprompt) K(prism) K(procedural) \
  K(processingmode) K(projection) K(protate) K(protate3d) K(pscale) K(pshear) K(ptranslate) \
  K(quadratic) K(quiet) K(quit) K(radius) K(raster) K(raytrace) K(read) K(readheader) \
  K(readscanline) K(rectangle) K(referencecount) K(reflect) K(reflectcoeff) K(reflectmap) \
  K(reflectmapdisabledinst) K(reflectopacity) K(remove) K(removedblsided) K(rename) \
  K(renderextvers) K(renderlevel) K(rendermodel) K(reset) K(resetmatrix) K(resfactor) \
  K(resolution) K(resolutionoverride) K(reverse) K(reversenormals) K(revolve) K(rgb) K(rgb2) \
  K(rgba) K(rgbaz) K(rgbshades) K(rgbz) K(rib) K(right) K(roll) K(rotate) K(rotate3d) \
  K(savemipmap) K(savewindow) K(scale) K(search) K(searchpath) K(select) K(selected) \
  K(selectedpolygonslist) K(selectmask) K(selectmode) K(selectpattern) K(sendpolydata) K(shading) \
  K(shadingcoeffs) K(shadingoverride) K(shadowcatcher) K(shadowed) K(shadowmap) \
  K(shadowmapfilename) K(shadowmaps) K(shadowmapsize) K(shadows) K(shadowsoverride) K(shear) \
  K(shineat) K(shinedir) K(shinefrom) K(shininess) K(showboundingboxes) K(shownormals) \
  K(showpolygons) K(showtangents) K(sinc) K(singlestep) K(skycolor) K(smooth) K(snapshotinfo) \
  K(solarize) K(solarizeoverride) K(solid) K(specular) K(specularcolor) K(sphenvmap) K(sphere) \
  K(spherical) K(spot) K(statistics) K(strata) K(structures) K(subdiv) K(subdivisions) \
  K(subpixeloffset) K(subset) K(superquadric) K(surface) K(surfacelink) K(surfacesofselected) \
  K(sweptcyl) K(tangents) K(taper) K(targa) K(tension) K(tent) K(texture) K(textureimage) \
  K(texturelink) K(textureoverride) K(thickness) K(tiff) K(to) K(toggle) K(top) K(toroid) \
  K(toroidradius) K(translate) K(transparency) K(tree) K(triangles) K(turbscale) K(twist) \
  K(twistangle) K(type) K(type1) K(type10) K(type2) K(type3) K(type4) K(type5) K(type6) K(type7) \
  K(type8) K(type9) K(ubasis) K(ubias) K(uknots) K(unifyorientation) K(unselect) K(uoffset) \
  K(uorder) K(up) K(upaxis) K(upoint) K(upper) K(upvector) K(urange) K(uscale) K(usebgcolor) \
  K(usecamera) K(useglobalvalues) K(usepostagestamp) K(userdata) K(userdefined) K(usubdiv) \
  K(utangent) K(utension) K(vbasis) K(vbias) K(verboseparsing) K(verifyheader) K(vertex) \
  K(vertices) K(verticesperpoly) K(viewport) K(vknots) K(voffset) K(vorder) K(vpoint) K(vrange) \
  K(vrml) K(vscale) K(vsubdiv) K(vtangent) K(vtension) K(wavefront) K(weights) K(width) K(window) \
  K(wireframe) K(world) K(worldspace) K(wpoint) K(wrapu) K(wrapv) K(writeheader) K(writescanline) \
  K(wscale) K(x11) K(xaxis) K(xpoint) K(xrepeat) K(xscale) K(xyY1) K(xyY2) K(xyY3) K(yaxis) \
  K(ypoint) K(yrepeat) K(yscale) K(z) K(zaxis) K(zbuffer) K(zenithcolor) K(zscanline) \
  K(zzz_LAST_KEYWORD)
/* clang-format on */

#ifdef __cplusplus
extern "C" {
#endif

/* Pasting the word onto qk_ is what lets entries such as 3dstudio, which could not be identifiers
   by themselves, stand in the list: K(3dstudio) becomes the declaration of qk_3dstudio. An operand
   of ## is not macro-expanded first, so a macro that a host has defined under one of these plain
   words, say near or debug, does not alter the variable's name. The semicolon belongs in this
   macro because the list puts only blanks between its entries. With extern each line merely
   declares, so many sources can include the header; the storage has to be defined exactly once
   elsewhere. */
#define QUIVEX_DECLARE_KEYWORD(word) extern QUIVEX_API QdToken qk_##word;
/* The macro's name is handed over without parentheses, so it is expanded only once the list has
   put it before each word; K(zbuffer) then declares qk_zbuffer. A word added to the list gets its
   declaration here with no other edit, and the two bracketing entries get variables as well.
   Nothing here checks the list: a repeated word is just a legal second declaration, and a
   misplaced one compiles too, so keep byte order by hand, with digits before capitals and capitals
   before small letters, as in 3dstudio, XYZ1, a. Being variables, the tokens cannot serve as case
   labels. */
QUIVEX_KEYWORDS(QUIVEX_DECLARE_KEYWORD)
#undef QUIVEX_DECLARE_KEYWORD

#ifdef __cplusplus
}
#endif

#endif
